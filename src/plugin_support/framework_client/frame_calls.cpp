/*
 * Carries functions to the frame thread as heap-allocated tasks whose address travels in a
 * message. Whichever of OnMessage and OnMessageCanceled receives the address takes ownership back:
 * the first runs the task, the second destroys it, which breaks its promise and so wakes a waiting
 * caller.
 */
#include "plugin_support/framework_client/frame_calls.h"

namespace plugin_support {
namespace {

using task = std::packaged_task<HRESULT()>;

std::unique_ptr<task> take_task(std::intptr_t object) {
    return std::unique_ptr<task>(reinterpret_cast<task*>(object));
}

} // namespace

com_ptr<IAsynFrame> frame_calls::set_frame(com_ptr<IAsynFrame> frame) {
    // Registered before post can see the frame, so no message is posted for an unknown sink.
    if (frame) frame->RegisterMessageSink(this);
    {
        const std::scoped_lock guard(lock_);
        std::swap(frame, frame_);
    }
    // After the swap this is the previous frame, which post can no longer reach.
    if (frame) frame->UnregisterMessageSink(this);
    return frame;
}

std::future<HRESULT> frame_calls::post(std::function<HRESULT()> action) {
    auto sent = std::make_unique<task>(std::move(action));
    std::future<HRESULT> answer = sent->get_future();
    const std::scoped_lock guard(lock_); // so that nothing is posted after the frame was removed
    if (!frame_ || failed(frame_->PostMessage(this, 0, reinterpret_cast<std::intptr_t>(sent.get()), 0)))
        return {};
    // The message owns the task only once it is posted; after a refusal `sent` still frees it.
    sent.release();
    return answer;
}

std::future<HRESULT> frame_calls::start(std::function<HRESULT()> action) {
    // Queuing on the frame thread would make call wait for a message that only its own thread can
    // deliver.
    if (!in_frame_thread()) return post(std::move(action));
    task here(std::move(action));
    here();
    return here.get_future();
}

bool frame_calls::in_frame_thread() const {
    const std::scoped_lock guard(lock_);
    return frame_ && frame_->IsInAsynFrameThread() == S_OK;
}

HRESULT frame_calls::call(std::function<HRESULT()> action) {
    std::future<HRESULT> answer = start(std::move(action));
    try {
        // An exception thrown by the action is rethrown here, in the caller's thread.
        return answer.valid() ? answer.get() : E_FAIL;
    } catch (const std::future_error&) { // the call was dropped
        return E_FAIL;
    }
}

HRESULT frame_calls::OnMessage(std::uint32_t, std::intptr_t action, std::intptr_t) {
    (*take_task(action))();
    return S_OK;
}

HRESULT frame_calls::OnMessageCanceled(std::uint32_t, std::intptr_t action, std::intptr_t) {
    take_task(action);
    return S_OK;
}

} // namespace plugin_support
