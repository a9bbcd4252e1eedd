#pragma once

#include "download/tasks/engine/engine_owner.h"
#include "download/tasks/engine/task_messages.h"
#include "download/tasks/records/task_information.h"
#include "download/tasks/records/task_parameters.h"
#include "interfaces/data_input.h"
#include "interfaces/data_output.h"
#include "interfaces/dispatcher_bridge.h"
#include "interfaces/speed_limit.h"
#include "interfaces/task.h"
#include "interfaces/task_info_for_dispatcher.h"
#include "plugin_support/framework_client/asyn_message_handler.h"

#include <memory>
#include <vector>

namespace ferrant {

class data_file_manager;
class server_res_store;
class server_resource;
class task_run;

// The engine of one download task: starts, stops and restarts its runs, and reports their ends.
//
// The constructor and post_message may be called from any thread. Everything else, the destructor too, is for
// the frame thread only (or for any one thread once the frame's loop has ended).
class p2s_task_event_handler final : private plugin_support::asyn_message_handler {
public:
    // All three must outlive the engine. A continued task's files are opened before it returns.
    p2s_task_event_handler(engine_owner& owner, task_information& info, task_parameters& parameters);
    // A run that is under way ends without a notice.
    ~p2s_task_event_handler() override;

    // Queues a task_message.
    using asyn_message_handler::post_message;

    // The life cycle. Each may be called from inside the owner's events. None reports an end before it
    // returns.

    // Starts the first run. Does nothing later.
    void on_start();
    // Ends the run, or the one that a pending restart begins. Does nothing unless is_active().
    void on_stop();
    // Starts a new run as soon as the current one has ended, or the first if there was none.
    void restart();
    // Makes a pre-download a full download. Starts a run if none is running.
    void continue_prev_download(const continue_record& record);
    // Abandons the run without a notice and releases the owner, because the plug-in is being unloaded.
    void shut_down();

    bool is_running() const; // started, and not ended yet
    bool is_active() const;  // an on_ended is still to come

    // The parts of the current run, or of the last or the first while none is running. A restart replaces
    // them. The interfaces may outlive the engine, and then do nothing.

    server_resource& get_origin_resource();
    server_res_store& get_store();
    data_file_manager& get_file_manager();
    com_ptr<IDataOutput> get_data_output();
    com_ptr<IDataInput> get_data_input();        // for peers: verified bytes only
    com_ptr<IDataInput> get_client_input();      // stays the same object when the file starts over
    com_ptr<IDispatcherBridge> get_dispatcher(); // null unless running

    // Settings.

    void set_dispatch_mode(std::int32_t mode);
    // `kind` is an ITask::limit_kind. With null, the task has only the user's limit.
    void set_limiter(std::uint32_t kind, ISpeedLimit* limit);
    com_ptr<ISpeedLimit> get_download_limiter();
    void set_cid_search();
    // `which` is 0 for the origin and 1 for all other resources.
    void set_resource_flag(std::uint32_t which, std::int32_t value);
    void set_text(std::string text);
    std::string get_text() const;
    // Raises the task's connection count, up to its budget.
    void add_connections(std::uint32_t count);

    // Figures.

    struct search_status {
        std::int32_t status;
        std::int32_t source_count; // without the origin
    };

    std::int32_t get_result_code() const;
    std::int32_t get_origin_status() const;
    search_status get_search_status() const;
    std::int32_t get_download_speed() const; // bytes per second; 0 unless running
    std::vector<pipe_info> get_pipe_info() const;
    source_statistics get_source_statistics() const;
    task_statistics get_statistics() const;

private:
    void on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override;
    void on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override;

    std::unique_ptr<task_run> run_;
};

} // namespace ferrant
