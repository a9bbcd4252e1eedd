#pragma once

#include "download/tasks/engine/task_figures.h"
#include "download/tasks/engine/task_run.h"
#include "plugin_support/framework_client/timeout_handler.h"

#include <optional>
#include <vector>

namespace ferrant {

// What turns a pre-download into a full download.
struct continue_record {
    std::int32_t mode_value = 0;
    std::string file_name; // empty: the file keeps its name
    std::string folder;
    std::string task_text;
};

// The engine of one download task: starts, stops and restarts its runs, and reports their ends.
//
// The owner's events come from deep inside pipes, files, dispatcher and search, and may call back. So no call
// takes any of those apart: a stop, an end, a restart and the change to a full download each wait for a
// message of their own.
//
// Frame thread only, the constructor and the destructor too (or any one thread once the frame's loop has
// ended).
class p2s_task_event_handler final : private plugin_support::asyn_message_handler,
                                     private plugin_support::timeout_handler,
                                     private task_run::listener {
public:
    // All three must outlive the engine. A continued task's files are opened before it returns.
    p2s_task_event_handler(engine_owner& owner, task_information& info, task_parameters& parameters);
    ~p2s_task_event_handler() override { close(); }

    // The life cycle.

    // Starts the first run. Does nothing later.
    void on_start();
    // Ends the run, and the one that a pending restart begins. Does nothing unless is_active().
    void on_stop();
    // Starts a new run as soon as the current one has ended, or the first if there was none.
    void restart();
    // Makes a pre-download a full download. Starts a run if none is running.
    void continue_prev_download(const continue_record& record);
    // Abandons the run without a notice and releases the owner, because the plug-in is being unloaded.
    // Returns how it has ended: as stopped, unless only its notice was still to come.
    exit_type shut_down();

    // Returns true if an on_ended is still to come.
    bool is_active() const { return is_end_owed_ || restart_ != restart_wish::none; }

    // The parts of the current run, or of the last or the first while none is running. A restart replaces
    // them. The interfaces may outlive the engine, and then do nothing.

    server_resource& get_origin_resource() { return run_->origin(); }
    server_res_store& get_store() { return run_->store(); }
    data_file_manager& get_file_manager() { return run_->files(); }
    com_ptr<IDataOutput> get_data_output() { return run_->output(); }
    // Each returns null while there is none.
    com_ptr<IP2sSubTask> get_sub_task() { return run_->sources().sub_task(); }
    com_ptr<IPeerSubTask> get_peer_module() { return modules().part(ITask::peer_module); }
    com_ptr<IDataInput> get_data_input() { return run_->inputs().for_peers(); }
    com_ptr<IDataInput> get_client_input() { return run_->inputs().for_client(); }
    com_ptr<IDispatcherBridge> get_dispatcher() {
        return is_fetching() ? run_->dispatcher()->get() : nullptr;
    }

    // Settings. All but set_cid_search last over restarts.

    void set_dispatch_mode(std::int32_t mode);
    // `kind` is an ITask::limit_kind. With null, the task has only the user's limit. Connections and modules
    // that take part already keep the old one.
    void set_limiter(std::uint32_t kind, ISpeedLimit* limit);
    com_ptr<ISpeedLimit> get_download_limiter() { return download_limiter().get(); }
    void set_cid_search(const run_sources::known_file& file);
    // Lets the optional module of this ITask::module_kind take part from the next answer of the hub on, or
    // ends its part.
    void set_module_enabled(std::uint32_t kind, bool enabled);
    // Has the origin discarded when it next delivers bytes, because they are wrong.
    void queue_correction_url() { run_->corrections().queue_url(run_->origin().text()); }
    // `which` is 0 for the origin and 1 for all other resources.
    void set_resource_flag(std::uint32_t which, std::int32_t value);
    void set_text(std::string text) { text_ = std::move(text); }
    std::string get_text() const override { return text_; }

    // Figures.

    // Has the CID computed as soon as its bytes are there.
    void request_cid() { post_message(message_request_cid, 0, 0); }
    std::int32_t get_result_code() const { return info_.error.failure_code(); }
    std::int32_t get_origin_status() const { return ferrant::get_origin_status(run_->store()); }
    search_status get_search_status() const {
        return ferrant::get_search_status(info_, run_->store(), modules(), run_->gather(),
                                          run_->sources().searcher());
    }
    std::int32_t get_download_speed() const {
        return is_fetching() ? run_->dispatcher()->get_download_speed() : 0;
    }
    std::vector<pipe_info> get_pipe_info() const {
        return ferrant::get_pipe_info(info_, run_->store(), modules());
    }
    source_statistics get_source_statistics() const {
        return ferrant::get_source_statistics(run_->store(), modules().peer_statistics());
    }
    task_statistics get_statistics() const { return ferrant::get_statistics(run_->store(), modules()); }
    resource_info_ex::totals get_byte_totals() const { return ferrant::get_byte_totals(info_, modules()); }
    std::uint64_t get_dcdn_bytes() const { return run_->gather().dcdn_bytes(); }

private:
    // What it posts to itself. The messages of the files and the pipes go to the run, so that they end with
    // it.
    enum task_message : std::uint32_t {
        message_report_end = 7,
        message_wind_down = 11, // closes the pipes of a run that was stopped
        message_fetch_whole_file = 12,
        message_request_cid = 23,
        message_restart = 107, // ignored unless the engine has ended
    };
    enum control_state {
        STATE_IDLE, // not started, or ended
        STATE_RUNNING,
        STATE_STOPPING,  // until what was received is on the disk
        STATE_FINISHING, // the file could not be given its name; until that error is reported
        STATE_FAILING,   // until what was received is on the disk
    };
    enum class restart_wish { none, run, run_and_stop };

    void on_message(std::uint32_t type, std::intptr_t, std::intptr_t) override;
    void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}
    void on_timeout(std::uint32_t timer_id) override;

    void on_file_result(file_operation operation, task_error error) override;
    void on_writes_done() override;
    void on_file_complete() override;
    void on_stream_redirect(const redirect_record& redirect) override;
    void on_correction_failed() override;
    speed_limit_adapter& download_limiter() override;

    void restore();
    void start();
    void fail_on_stored_error();
    void note_failure(std::string reason);
    void fail();
    void wind_down();
    void exit(exit_type type);
    void on_exited();
    void begin_next_run();

    const source_modules& modules() const { return run_->sources().modules(); }
    bool is_fetching() const { return ctrl_state_ == STATE_RUNNING && run_->dispatcher(); }
    std::uint32_t run_time() const { return platform::tick() - start_tick_; }

    engine_owner& owner_;
    task_information& info_;
    file_information& file_ = *info_.file_info_ptr();
    task_parameters& parameters_;
    std::optional<speed_limit_adapter> download_limiter_; // made when it is first needed
    std::string text_;

    std::unique_ptr<task_run> run_; // never null
    control_state ctrl_state_ = STATE_IDLE;
    std::optional<exit_type> exit_state_;
    std::string failure_reason_;
    std::uint32_t start_tick_ = 0;
    bool is_end_owed_ = false; // on_started was raised, and on_ended not yet
    restart_wish restart_ = restart_wish::none;
    com_ptr<IUnknown> held_owner_; // while is_active()
};

} // namespace ferrant
