#pragma once

#include "download/tasks/correction/correct_error_manager.h"
#include "download/tasks/reports/res_gather.h"

namespace ferrant {

// Carries out what the error correction of one run decides. Frame thread only.
class block_corrections {
public:
    class listener {
    public:
        // All sources but this one are gone, and the task's resource mode says so.
        virtual void on_single_source(const server_resource& left) = 0;
        // The file cannot be completed.
        virtual void on_correction_failed() = 0;

    protected:
        ~listener() = default;
    };
    struct run_parts {
        task_information& info;
        task_parameters& parameters;
        server_res_store& store;
        data_file_manager& files;
        res_gather& gather;
        p2sp_task_info& task;
    };

    // All must outlive it.
    block_corrections(const run_parts& run, listener& owner)
        : run_(run), owner_(owner), manager_(run.task, run.files, run.store) {}

    correct_error_manager& manager() { return manager_; }
    const correct_error_manager& manager() const { return manager_; }

    // What the files report.
    void on_blocks_checked(const block_check_record& checks);
    void on_origin_status(std::int32_t status);
    void on_origin_failed();
    // Ends an origin test that the origin can no longer pass. Call it from time to time.
    void check_origin_test();

    // Has the source of a URL discarded when it next delivers bytes.
    void queue_url(std::string url) { queued_urls_.push_back(std::move(url)); }
    bool is_queued(const server_resource& resource) const;
    void discard_queued();

private:
    void report_suppliers(const block_check_record& checks);
    void report_corrected(const correct_error_manager::judgement& judged) const;
    void settle_on(resource_mode mode);

    const run_parts run_;
    listener& owner_;
    correct_error_manager manager_;
    std::vector<std::string> queued_urls_;
};

} // namespace ferrant
