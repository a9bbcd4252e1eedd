#pragma once

#include "download/tasks/engine/block_corrections.h"
#include "download/tasks/engine/dispatcher_view.h"
#include "download/tasks/engine/engine_owner.h"
#include "download/tasks/engine/run_sources.h"
#include "download/tasks/engine/speed_limit_adapter.h"
#include "download/tasks/engine/task_inputs.h"
#include "download/tasks/engine/task_output.h"

namespace ferrant {

// What one run of a task owns: its resources and pipes, its files and its dispatcher. Files and pipes send
// their messages here, so that none of them reaches a later run. Those that concern the life cycle are passed
// on to the engine. Frame thread only, except for the constructor.
class task_run final : private plugin_support::asyn_message_handler,
                       private pipe_observer,
                       private pipe_supervisor::listener,
                       private run_sources::listener,
                       private block_corrections::listener,
                       private p2sp_task_info {
public:
    class listener {
    public:
        virtual void on_file_result(file_operation operation, task_error error) = 0;
        virtual void on_writes_done() = 0;
        // Every byte is verified and on the disk.
        virtual void on_file_complete() = 0;
        virtual void on_stream_redirect(const redirect_record& redirect) = 0;
        // Wrong bytes cannot be replaced by right ones.
        virtual void on_correction_failed() = 0;
        virtual speed_limit_adapter& download_limiter() = 0;
        virtual std::string get_text() const = 0; // that the task's client has set

    protected:
        ~listener() = default;
    };

    // All four must outlive it.
    task_run(listener& engine, engine_owner& owner, task_information& info, task_parameters& parameters);
    // Closes what is still open, without telling the owner.
    ~task_run() override;

    server_resource& origin() const { return *store_.origin_resource(); }
    server_res_store& store() { return store_; }
    data_file_manager& files() const { return *files_; }
    pipe_supervisor& supervisor() { return supervisor_; }
    run_sources& sources() { return sources_; }
    const run_sources& sources() const { return sources_; }
    block_corrections& corrections() { return corrections_; }
    res_gather& gather() { return gather_; }
    task_inputs& inputs() { return inputs_; }
    IDataOutput* output() const { return output_.get(); }
    const dispatcher_bridge* dispatcher() const { return dispatcher_ ? &*dispatcher_ : nullptr; }

    // Creates the dispatcher, which has no resources yet. Returns false if that fails.
    bool create_dispatcher();
    // Gives it the resources. The first pipe opens before this returns.
    void start_fetching();
    // Lets a pre-download create its files and use all its connections.
    void fetch_whole_file();
    // Has the CID calculated, or its samples fetched first.
    void request_cid();
    // Returns true if bytes are missing that no resource will deliver.
    bool no_source_left();
    // Sends the reports of a run that has completed its file.
    void report_end() { gather_.report_end(!has_learnt_size_from_end_); }

    // Closes every pipe, and makes the dispatcher harmless to a client that holds it.
    void drop_dispatcher();
    // Does that, saves the progress and closes the files. Messages are no longer delivered.
    void close();

private:
    // What it posts to itself.
    static constexpr std::uint32_t message_discard_queued = 111;

    void on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override;
    void on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override;
    void on_file_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument);
    void on_pipe_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument);

    void on_pipe_created(IDataPipe* pipe) override;
    void on_pipe_closed(IDataPipe* pipe) override;

    void on_size_accepted() override;
    void on_content_reset() override;
    void on_stream_redirect(const redirect_record& redirect) override {
        engine_.on_stream_redirect(redirect);
    }
    void on_origin_answered() override { sources_.on_origin_answered(); }
    void on_origin_redirected(const plugin_support::url_record& url) override {
        sources_.on_origin_redirected(url);
    }

    void on_sub_task_created(ISubTask& sub_task) override;
    void on_sub_task_closed(ISubTask& sub_task) override;
    void on_hub_answer(const hub_info& answer) override;
    void on_hub_failed() override;
    com_ptr<IP2pQueryResParam> peer_query_parameters() override;

    void on_single_source(const server_resource& left) override;
    void on_correction_failed() override { engine_.on_correction_failed(); }

    source_statistics get_source_statistics() const override;
    peer_counts get_peer_counts() const override;
    std::uint32_t get_query_flags() const override;
    std::string get_text() const override { return engine_.get_text(); }
    void offer_resources(const std::vector<com_ptr<IResource>>& resources) override;
    void on_bytes_received(server_pipe& pipe, std::uint64_t count) override;
    void mark_data_started() override { info_.state = result_state::data_flowing; }

    void apply_mode_value();
    void on_resource_failed();

    listener& engine_;
    engine_owner* owner_; // null in the destructor
    task_information& info_;
    const file_information& file_ = *info_.file_info_ptr();
    task_parameters& parameters_;

    server_pipe_manager pipes_{this};
    server_res_store store_;
    const com_ptr<data_file_manager> files_;
    const com_ptr<task_output> output_;
    task_inputs inputs_{*files_};
    pipe_supervisor supervisor_{info_, parameters_, pipes_, *files_, *this};
    bool has_learnt_size_from_end_ = false;

    priority_ranges priority_;
    res_gather gather_{{store_, info_, parameters_, *files_, *this}};
    run_sources sources_{{info_, parameters_, pipes_, store_, *files_, *output_, inputs_, priority_,
                          supervisor_, gather_, *this},
                         *this};
    block_corrections corrections_{{info_, parameters_, store_, *files_, gather_, *this}, *this};
    const com_ptr<dispatcher_view> view_;
    std::optional<dispatcher_bridge> dispatcher_;
    bool is_handling_message_ = false;
};

} // namespace ferrant
