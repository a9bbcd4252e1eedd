#pragma once

#include "interfaces/asyn_frame.h"
#include "interfaces/asyn_message_events.h"
#include "platform/com/com_object.h"

#include <functional>
#include <future>

namespace pindrel {

// Takes calls to the frame thread. Without a frame they are refused, and when the frame is taken away, those
// that are still on their way are dropped: nobody waits for a thread that will not come. Any thread may call.
class frame_calls final : public platform::com_object<IAsynMessageEvents> {
public:
    // Returns the frame that was there before.
    com_ptr<IAsynFrame> set_frame(com_ptr<IAsynFrame> frame);

    // Runs the action on the frame thread when its turn comes. Nothing comes back from a call that was
    // refused.
    std::future<HRESULT> post(std::function<HRESULT()> action);

    // The same, but at once when this is the frame thread.
    std::future<HRESULT> start(std::function<HRESULT()> action);

    // Starts the action and waits for its answer. E_FAIL when the call was refused or dropped.
    HRESULT call(std::function<HRESULT()> action);

private:
    bool in_frame_thread() const;

    HRESULT OnMessage(std::uint32_t type, std::intptr_t action, std::intptr_t argument) override;
    HRESULT OnMessageCanceled(std::uint32_t type, std::intptr_t action, std::intptr_t argument) override;

    com_ptr<IAsynFrame> frame_;
};

} // namespace pindrel
