#include "host/frame_calls.h"

namespace pindrel {
namespace {

using task = std::packaged_task<HRESULT()>;

std::unique_ptr<task> take_task(std::intptr_t object) {
    return std::unique_ptr<task>(reinterpret_cast<task*>(object));
}

} // namespace

com_ptr<IAsynFrame> frame_calls::set_frame(com_ptr<IAsynFrame> frame) {
    if (frame) frame->RegisterMessageSink(this);
    {
        const std::scoped_lock guard(lock_);
        std::swap(frame, frame_);
    }
    if (frame) frame->UnregisterMessageSink(this);
    return frame;
}

std::future<HRESULT> frame_calls::start(std::function<HRESULT()> action) {
    auto sent = std::make_unique<task>(std::move(action));
    std::future<HRESULT> answer = sent->get_future();
    {
        // Under the lock, so that none is posted after the frame was taken away.
        const std::scoped_lock guard(lock_);
        if (!frame_) return {};
        if (frame_->IsInAsynFrameThread() != S_OK) {
            if (failed(frame_->PostMessage(this, 0, reinterpret_cast<std::intptr_t>(sent.get()), 0)))
                return {};
            sent.release();
        }
    }
    if (sent) (*sent)();
    return answer;
}

HRESULT frame_calls::call(std::function<HRESULT()> action) {
    std::future<HRESULT> answer = start(std::move(action));
    try {
        return answer.valid() ? answer.get() : E_FAIL;
    } catch (const std::future_error&) { // it was dropped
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

} // namespace pindrel
