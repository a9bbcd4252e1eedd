/*
 * Turns the callbacks of a task into calls of one function, so that a test can react to any of
 * them in one place. Each override drops its arguments and gives pass() a fixed name.
 */
#pragma once

#include "interfaces/tasks/p2sp_task_events.h"
#include "platform/com/com_object.h"

#include <functional>
#include <string>

namespace ferrant {

// Passes the name of each event of a task to a function, on the frame thread.
class task_sink final : public platform::com_object<IP2spTaskEvents> {
public:
    explicit task_sink(std::function<void(const std::string& event)> on_event)
        : on_event_(std::move(on_event)) {}

    HRESULT OnPipeCreated(IDataPipe*) override { return pass("pipe created"); }
    HRESULT OnPipeClosed(IDataPipe*) override { return pass("pipe closed"); }
    HRESULT OnSubTaskCreated(ISubTask*) override { return pass("sub-task created"); }
    HRESULT OnSubTaskClosed(ISubTask*) override { return pass("sub-task closed"); }
    HRESULT OnFileCreated(tagSTRING, std::uint64_t) override { return pass("file created"); }
    HRESULT OnFileSize(std::uint64_t) override { return pass("file size"); }
    HRESULT OnContentReset() override { return pass("content reset"); }
    HRESULT OnHubResult(std::uint32_t, std::uint64_t, tagSTRING, tagSTRING, tagSTRING, std::uint32_t,
                        std::uint32_t) override {
        return pass("hub result");
    }
    HRESULT OnHubFailed(IUnknown*) override { return pass("hub failed"); }

private:
    // The comma runs the function first and then yields S_OK, so the task never learns of a
    // failure by result. The function runs inside the task's own call, and whatever it calls on
    // the task re-enters it.
    HRESULT pass(const std::string& event) { return on_event_(event), S_OK; }

    const std::function<void(const std::string&)> on_event_;
};

} // namespace ferrant
