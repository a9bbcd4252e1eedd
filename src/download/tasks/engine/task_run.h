#pragma once

#include "download/pipes/server_res_store.h"
#include "download/tasks/engine/dispatcher_bridge.h"
#include "download/tasks/engine/dispatcher_view.h"
#include "download/tasks/engine/engine_owner.h"
#include "download/tasks/engine/pipe_supervisor.h"
#include "download/tasks/engine/speed_limit_adapter.h"
#include "download/tasks/engine/task_inputs.h"
#include "download/tasks/engine/task_output.h"
#include "download/tasks/records/priority_ranges.h"

namespace ferrant {

// What one run of a task owns: its resources and pipes, its files and its dispatcher. Files and pipes send
// their messages here, so that none of them reaches a later run. Those that concern the life cycle are passed
// on to the engine. Frame thread only, except for the constructor.
class task_run final : private plugin_support::asyn_message_handler,
                       private pipe_observer,
                       private pipe_supervisor::listener {
public:
    class listener {
    public:
        virtual void on_file_result(file_operation operation, task_error error) = 0;
        virtual void on_writes_done() = 0;
        // Every byte is verified and on the disk.
        virtual void on_file_complete() = 0;
        virtual void on_stream_redirect(const redirect_record& redirect) = 0;
        virtual speed_limit_adapter& download_limiter() = 0;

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
    bool no_source_left() const;

    // Closes every pipe, and makes the dispatcher harmless to a client that holds it.
    void drop_dispatcher();
    // Does that, saves the progress and closes the files. Messages are no longer delivered.
    void close();

private:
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

    void apply_mode_value();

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

    priority_ranges priority_;
    const com_ptr<dispatcher_view> view_;
    std::optional<dispatcher_bridge> dispatcher_;
};

} // namespace ferrant
