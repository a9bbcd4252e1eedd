#pragma once

#include "download/tasks/engine/pipe_supervisor.h"
#include "download/tasks/engine/source_modules.h"
#include "download/tasks/records/priority_ranges.h"
#include "download/tasks/reports/res_gather.h"
#include "download/tasks/search/p2s_res_searcher.h"
#include "download/tasks/sub_task/p2s_sub_task.h"

namespace ferrant {

// Finds the sources of one run besides its origin: it asks the hub, judges each answer against the file that
// the run knows, gives mirrors to the dispatcher through the P2S sub-task, which drives them, and brings in
// the optional modules.
//
// The hub may know a file that was replaced. So an answer is only accepted if it is about the same file, or
// if the hub vouches for it: then it is the origin that has another one. Frame thread only.
class run_sources final : private hub_query_owner, private searched_file {
public:
    class listener : public source_modules::listener {
    public:
        // Each answer or failure of the hub, after it has been applied.
        virtual void on_hub_answer(const hub_info& answer) = 0;
        virtual void on_hub_failed() = 0;
        virtual com_ptr<IP2pQueryResParam> peer_query_parameters() = 0;

    protected:
        ~listener() = default;
    };
    struct run_parts {
        task_information& info;
        task_parameters& parameters;
        server_pipe_manager& pipes;
        server_res_store& store;
        data_file_manager& files;
        IDataOutput& output;
        task_inputs& inputs;
        priority_ranges& priority;
        pipe_supervisor& supervisor;
        res_gather& gather;
        p2sp_task_info& task;
    };

    // All must outlive it.
    run_sources(const run_parts& run, listener& owner) : run_(run), owner_(owner) {}
    ~run_sources() { close(); }

    // A file as the task's client knows it.
    struct known_file {
        content_id cid;
        std::uint64_t size;
    };

    // Has the search begin with this file instead of the origin's URL.
    void set_cid_search(const known_file& file) { client_file_ = file; }
    // Sets the limit of the mirrors.
    void set_limiter(const com_ptr<ISpeedLimit>& limit);
    // Takes up the one mirror that an earlier run has settled on, in place of the origin.
    void use_known_mirror();
    // Begins to search, unless the task wants a single source or the settings forbid it.
    void start_search(IDispatcherBridge& dispatcher);
    void end_search();
    // Ends the search, and gives up the mirrors.
    void close();
    // Drops the mirrors and searches anew, because the origin has another file.
    void on_content_reset();

    bool is_searching() const { return searcher_ && searcher_->is_searching(); }
    const p2s_res_searcher* searcher() const { return searcher_.get(); }
    CP2sSubTask* sub_task() const { return sub_task_.get(); }
    source_modules& modules() { return modules_; }
    const source_modules& modules() const { return modules_; }

    // What the run learns of its origin.
    void on_origin_answered();
    void on_origin_failed();
    void on_origin_redirected(const plugin_support::url_record& url);

private:
    void on_hub_result(hub_info& answer) override;
    void on_hub_failure(const hub_failure& failure) override;

    std::uint64_t size() const override { return file_.get_file_size(); }
    std::uint64_t missing_bytes() const override { return size() - file_.received_length(); }
    std::uint32_t download_speed() const override;
    void fetch_samples_first() override { run_.priority.add(get_cid_ranges(size()).ranges()); }
    bool has_received_samples() const override { return file_.holds_cid_samples(); }
    void flush() override { run_.files.flush(); }
    bool has_stored_samples() const override;
    std::optional<content_id> compute_cid() const override;

    void stop_waiting_if_done();
    void apply_to_origin(const hub_info& answer);
    bool is_same_file(const hub_info& answer) const;
    void accept(const hub_info& answer);
    void reject(const hub_info& answer);
    void create_sub_task();
    void close_sub_task();

    const run_parts run_;
    listener& owner_;
    const file_information& file_ = *run_.info.file_info_ptr();
    std::optional<known_file> client_file_;
    com_ptr<IDispatcherBridge> dispatcher_; // during the search
    com_ptr<ISpeedLimit> limit_;
    std::unique_ptr<p2s_res_searcher> searcher_;
    com_ptr<CP2sSubTask> sub_task_;
    source_modules modules_{run_.info, run_.parameters, run_.inputs, owner_};
};

} // namespace ferrant
