// A hub that answers as a test says, and keeps what it is told. It takes the built-in one's place for as long
// as the object lives. Create it, destroy it and use it on the frame thread, or while that does nothing with
// the hub.
#pragma once

#include "download/hub_protocol/hub_factory.h"
#include "download/tasks/content_ids/hub_bcid_record.h"

#include <functional>
#include <variant>

namespace ferrant {

struct hub_answer {
    std::variant<hub_info, hub_failure> content;
    std::uint32_t delay = 0; // ms of the frame's clock
};

struct test_hub {
    test_hub();
    ~test_hub() { set_hub_factory(nullptr); }
    test_hub(const test_hub&) = delete;
    test_hub& operator=(const test_hub&) = delete;

    // Each is called for one query. Unless a test sets them, the hub knows no file.
    std::function<hub_answer(const cmd_query&)> by_url = [](const auto&) { return hub_answer(); };
    std::function<hub_answer(const cmd_query_by_aux&)> by_cid = [](const auto& query) {
        return hub_answer{hub_info{.kind = query.kind}};
    };
    std::function<hub_answer(const cmd_query_auxiliary&)> by_other_facts = [](const auto&) {
        return hub_answer{hub_info{.kind = query_kind::auxiliary}};
    };

    // What it was asked and told.
    std::vector<hub_endpoint> endpoints; // of the queries and commands
    std::vector<cmd_query> url_queries;
    std::vector<cmd_query_by_aux> cid_queries;
    std::vector<cmd_query_auxiliary> other_queries;
    std::vector<cmd_insert_server> insertions;
    std::vector<cmd_vote_urlinfo> votes;
    std::vector<cmd_report_change_ex> changes;
    std::vector<cmd_report_host> hosts;
    std::vector<cmd_report_correction> corrections;
    std::vector<cmd_insert_url_aux_info> auxiliary_insertions;
    std::vector<cmd_report_dwstat> completions;
    std::vector<cmd_report_abnormal> abnormalities;
    std::vector<cmd_report_download_failure> failures;
    std::vector<cmd_report_res_quality> qualities;
};

// What a hub knows of a file: its size, its ids and its BCIDs, at this level.
hub_info info_of_file(std::uint64_t size, const sample_reader& read, std::int32_t gcid_level);
hub_info info_of_file(std::string_view file, std::int32_t gcid_level);
// Returns a server that has the file. `user_agent` and the like keep their defaults.
com_ptr<server_resource> mirror_at(std::string_view url, const resource_values& values = {});

} // namespace ferrant
