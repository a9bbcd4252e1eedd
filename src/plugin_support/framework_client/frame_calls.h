#pragma once

#include "interfaces/frame/asyn_frame.h"
#include "interfaces/frame/asyn_message_events.h"
#include "platform/com/com_object.h"

#include <functional>
#include <future>

namespace plugin_support {

// Runs functions on the frame thread. Without a frame, calls are refused; when the frame is removed, queued
// calls are dropped, so no caller waits forever. Thread-safe.
class frame_calls final : public platform::com_object<IAsynMessageEvents> {
public:
    // Sets the frame and returns the previous one.
    com_ptr<IAsynFrame> set_frame(com_ptr<IAsynFrame> frame);

    // Queues the action for the frame thread. Returns an invalid future if the call is refused.
    std::future<HRESULT> post(std::function<HRESULT()> action);

    // Like post, but runs the action at once if called on the frame thread.
    std::future<HRESULT> start(std::function<HRESULT()> action);

    // Starts the action and waits for its result. Returns E_FAIL if the call is refused or dropped.
    HRESULT call(std::function<HRESULT()> action);

private:
    bool in_frame_thread() const;

    HRESULT OnMessage(std::uint32_t type, std::intptr_t action, std::intptr_t argument) override;
    HRESULT OnMessageCanceled(std::uint32_t type, std::intptr_t action, std::intptr_t argument) override;

    com_ptr<IAsynFrame> frame_;
};

} // namespace plugin_support
