// The commands that the download manager sends to the hub, as records of their fields. Their URLs hold no
// login and no session id.
#pragma once

#include "download/tasks/content_ids/content_id.h"
#include "interfaces/dispatcher/task_info_for_dispatcher.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace ferrant {

// Queries.

// What a search asks for. The hub also answers others, whose kinds the caller of a sub-task chooses.
enum class query_kind : std::uint8_t {
    by_url = 1, // also when such a search has turned to the content id
    by_cid = 2,
    sub_task_mode_1 = 3,
    sub_task_mode_2 = 4,
    sub_task = 5,
    auxiliary = 10,
};

// Asks which other servers have the file of a URL.
struct cmd_query {
    std::string url;
    std::string peer_id;
    bool wants_resources = true;
    std::string origin_url; // empty unless it was redirected to `url`
    std::uint32_t wanted_count = 0;
    std::uint32_t connection_share = 0;
    std::uint32_t query_count = 0;
    std::string referrer;
};

// Asks the same by a content id.
struct cmd_query_by_aux {
    static constexpr std::uint32_t code = 2017;

    content_id cid{};
    std::uint64_t size = 0;
    std::string text; // the URL of a task, or what a sub-task adds
    std::string peer_id;
    bool wants_bcids = true;
    std::string origin_url; // empty unless it was redirected to `text`
    std::uint32_t wanted_count = 0;
    std::uint32_t connection_share = 0;
    std::uint32_t query_count = 0;
    query_kind kind = query_kind::by_cid;
    bool is_for_sub_task = false;
    std::string referrer;
};

// The same command with other facts, for SearchAuxiliary.
struct cmd_query_auxiliary {
    std::uint8_t kind = 0;
    std::string text1;
    std::string text2;
    std::int32_t values[3] = {};
    bool flag = false;
};

// What the hub learns of servers.

// How reports name a server.
struct server_urls {
    std::string url;
    std::string redirected_url; // empty if there was no redirect
    std::string referrer;
};

// Names a server that has the file. A redirect to a web page is left out.
struct cmd_insert_server : server_urls {
    static constexpr std::uint32_t code = 2005;

    enum flag : std::uint32_t {
        no_hub_cid = 1, // also if the hub was asked by content id
        level_is_higher = 2,
        gcid_differs = 4,
        no_hub_bcids = 8,
        no_hub_extension = 16,
    };

    std::string peer_id;
    std::uint64_t file_size = 0;
    content_id cid{};
    content_id gcid{};
    std::int32_t gcid_level = 0;
    std::uint32_t block_size = 0;
    std::string extension;
    bool origin_gave_nothing = false;
    bool needs_login = true;
    std::uint32_t server_ip = 0;
    std::uint32_t end_flags = 0; // see run_report
    std::uint32_t flags = 0;
    std::uint8_t data_file_byte = 0;
    std::vector<content_id> bcids; // empty if the hub has the same
    // Only from a sub-task.
    std::vector<std::string> servers;
    std::int32_t first_value = 0;
    std::int32_t second_value = 0;
    std::string partner_id;
    std::int32_t product_flag = 0;
};

// Confirms what the hub has said of a URL.
struct cmd_vote_urlinfo {
    static constexpr std::uint32_t code = 2007;

    std::string peer_id;
    std::string url; // that the hub was asked about
    std::uint64_t file_size = 0;
    content_id cid{};
    content_id gcid{};
    std::int32_t gcid_level = 0;
    std::string origin_url;
};

// Names servers that have not what the hub thinks.
struct cmd_report_change_ex {
    static constexpr std::uint32_t code = 2009;

    enum kind : std::uint32_t {
        other_size = 1,
        gave_samples = 2, // of a file with another content id
        not_valid = 4,
        redirected = 8,
        failed = 16,
    };
    struct change {
        std::string current_url;
        std::string referrer;
        std::uint32_t kind = 0; // one or more of the above
        std::string url;

        bool operator==(const change&) const = default;
    };

    // Adds a change, unless it is there already.
    void add(change added) {
        if (std::find(changes.begin(), changes.end(), added) == changes.end())
            changes.push_back(std::move(added));
    }

    std::string peer_id;
    std::uint64_t hub_size = 0;
    std::optional<content_id> hub_cid;
    std::optional<content_id> hub_gcid;
    std::vector<change> changes;
};

// Names the hosts that have delivered data.
struct cmd_report_host {
    static constexpr std::uint32_t code = 2011;

    std::vector<std::string> hosts;
};

// Names the servers that have delivered a wrong block.
struct cmd_report_correction {
    static constexpr std::uint32_t code = 2015;

    content_id hub_cid{};
    std::uint64_t hub_size = 0;
    std::optional<content_id> hub_gcid;
    std::uint32_t block = 0;
    std::vector<server_urls> servers;
};

// Tells the hub what SearchAuxiliary's facts belong to.
struct cmd_insert_url_aux_info {
    static constexpr std::uint32_t code = 2019;

    std::uint8_t kind = 0;
    std::string text1;
    std::string text2;
    std::string redirected_url;
    content_id cid{};
    content_id gcid{};
    std::uint64_t size = 0;
    std::int32_t value = 0;
    std::int32_t gcid_level = 0;
    std::string suffix;
    bool origin_gave_nothing = false;
};

// Reports for the hub's statistics. The URLs are those of the origin.

// What both reports of a run's end say.
struct run_report : server_urls {
    enum end_flag : std::uint32_t { had_wrong_blocks = 1, tolerated_one = 2, played = 4, origin_wavered = 8 };

    std::string peer_id;
    std::string report_text; // this and the next are the client's
    std::int32_t report_value = 0;
    std::int32_t naming_policy = 0;
    std::uint64_t file_size = 0;
    std::uint32_t server_ip = 0; // first octet lowest, as in all addresses
    std::uint32_t local_ip = 0;
    std::uint32_t upload_speed_limit = 0;
    std::uint32_t end_flags = 0;
    std::uint8_t resource_count = 0;
    bool peer_flag = false; // what the task has found out about its peers
};

// How a run has ended well.
struct cmd_report_dwstat : run_report {
    static constexpr std::uint32_t code = 3009;

    // In `result`, with those of p2sp_task_info::query_flag.
    enum result_flag : std::uint32_t { media_was_open = 1, had_other_sources = 2, was_origin_only = 4 };
    static constexpr std::uint32_t client_gave_cid = 2; // in `query_value`

    content_id cid{};
    content_id gcid{};
    std::uint32_t query_value = 0;
    std::uint64_t origin_bytes = 0;
    std::uint64_t other_server_bytes = 0;
    std::uint64_t peer_bytes = 0; // with the next three
    std::uint64_t scdn_bytes = 0;
    std::uint64_t dcdn_bytes = 0;
    std::uint64_t relay_bytes = 0;
    std::uint64_t bt_bytes = 0;
    std::uint64_t emule_bytes = 0;
    std::uint32_t statistic_total = 0;
    std::uint32_t seconds = 0;
    std::string file_name;
    std::string extension;
    std::uint8_t delivering_count = 0;
    source_statistics sources{};
    std::uint32_t result = 0;
    std::string task_text;
    // The installation.
    bool is_peer_known = false;
    std::int32_t product_flag = 0;
    std::string version;
    std::string partner_id;
    std::string user_name;
};

// The file differs from what the hub has said of it.
struct cmd_report_abnormal : server_urls {
    static constexpr std::uint32_t code = 3021;

    std::string full_url; // as the client gave it
    std::string peer_id;
    std::string report_text;
    std::uint64_t hub_size = 0;
    std::uint64_t file_size = 0;
    content_id hub_cid{};
    content_id cid{};
    std::optional<content_id> hub_gcid;
    content_id gcid{};
    std::string file_name;
};

// How a run has failed.
struct cmd_report_download_failure : run_report {
    static constexpr std::uint32_t code = 3011;

    std::int32_t failure_code = 0;
    std::optional<content_id> hub_cid;
    std::uint32_t peer_count = 0;
    std::uint8_t percent = 0; // of the file that was downloaded
};

// How fast the servers of one run were.
struct cmd_report_res_quality {
    static constexpr std::uint32_t code = 3019;

    struct resource : server_urls {
        std::uint64_t bytes = 0;
        std::uint32_t milliseconds = 0;
        std::uint32_t average_speed = 0; // bytes per second
    };

    std::string peer_id;
    std::uint32_t run_milliseconds = 0;
    std::uint64_t file_size = 0;
    std::optional<content_id> cid;
    std::optional<content_id> gcid;
    std::vector<resource> resources;
    std::uint32_t user_download_speed_limit = 0;
};

} // namespace ferrant
