#pragma once

#include "download/hub_protocol/hub_factory.h"
#include "download/pipes/server_res_store.h"
#include "download/tasks/data_file/data_file_manager.h"
#include "download/tasks/engine/p2sp_task_info.h"
#include "download/tasks/reports/delivered_bytes.h"

namespace ferrant {

// What the hub has said about a task's file, and the reports that the task sends about it. Frame thread only.
class res_gather {
public:
    struct task_parts {
        const server_res_store& store;
        const task_information& info;
        const task_parameters& parameters;
        data_file_manager& files;
        const p2sp_task_info& task;
    };
    // How the answer was asked for.
    struct query_facts {
        bool is_client_cid = false; // the client gave the content id
        bool is_cid_query = false;
        std::string url; // empty for a query by content id
    };

    explicit res_gather(task_parts task);

    // Takes an answer that the task has accepted, unless it has one.
    void set_hub_info(const hub_info& accepted, query_facts query);
    void reset_hub_info() { accepted_.reset(); }
    // Notes what the hub says, whether or not the task accepts it.
    void set_hub_file_record(const hub_info& latest) { latest_ = ids_of(latest); }

    bool has_hub_info() const { return accepted_.has_value(); }

    // Call one of these when the run ends. A completed file's content ids must be known. `is_media_open` is
    // false if the size was only known at the end.
    void report_end(bool is_media_open);
    void report_failure(std::int32_t failure_code);

    // Names the servers that have delivered a wrong block.
    void report_correction(std::uint32_t block, const std::vector<server_resource*>& servers);

    // Returns the bytes that came from a content delivery network of peers, as counted at the end.
    std::uint64_t dcdn_bytes() const { return delivered_.dcdn; }

private:
    struct file_ids {
        std::uint64_t size = 0; // 0 if the hub has not named a file
        content_id cid{};
        std::optional<content_id> gcid;
    };
    struct accepted_answer {
        file_ids file;
        std::int32_t gcid_level = 0;
        bool has_bcids = false;
        bool allows_vote = false;
        query_facts query;
    };

    static file_ids ids_of(const hub_info& answer);

    void report_insert_or_vote();
    void report_vote();
    void report_insert(bool hub_has_bcids);
    void report_host();
    void report_dwstat(bool is_media_open);
    void report_abnormal();
    void report_change(const std::vector<std::string>& sample_urls);

    run_report describe_run() const;
    std::uint32_t get_end_flags() const;
    hub_cmd_tcp_handler& hub() const;
    const server_resource& origin() const { return *task_.store.origin_resource(); }
    const file_information& file() const { return *task_.info.file_info_ptr(); }

    const task_parts task_;
    const std::uint64_t insert_size_; // no report names the servers of a file that is not larger
    std::optional<accepted_answer> accepted_;
    file_ids latest_;
    delivered_bytes delivered_;
};

} // namespace ferrant
