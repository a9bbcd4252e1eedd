/*
 * Sets and ends the timers of an object through one sink, which the frame calls when a timer
 * fires. The first set_timer creates the sink and kill_timers gives it up, after which set_timer
 * makes a new one.
 */
#include "plugin_support/framework_client/timeout_handler.h"

#include "plugin_support/framework_client/frame_thread.h"

namespace plugin_support {

HRESULT timeout_handler::set_timer(std::uint32_t timer_id, std::uint32_t milliseconds, bool repeat) {
    debug_assert(in_frame_thread()); // on any other the timer would never fire
    if (!timer_sink_) {
        timer_sink_ = platform::make_object<CAsynTimerEvents>();
        timer_sink_->handler = this;
    }
    return module_frame->SetTimer(timer_sink_.get(), timer_id, milliseconds, repeat);
}

HRESULT timeout_handler::restart_timer(std::uint32_t timer_id, std::uint32_t milliseconds, bool repeat) {
    vorhelm_assert(milliseconds > 0 && milliseconds <= MAX_TIMER_MILLISECOND);
    // The result is ignored, since it is normal that no such timer, or not even a sink, exists
    // yet.
    kill_timer(timer_id);
    return set_timer(timer_id, milliseconds, repeat);
}

HRESULT timeout_handler::kill_timer(std::uint32_t timer_id) {
    debug_assert(in_frame_thread()); // on any other the timer would still fire
    return timer_sink_ ? module_frame->KillTimer(timer_sink_.get(), timer_id) : E_UNEXPECTED;
}

HRESULT timeout_handler::kill_timers() {
    if (!timer_sink_) return S_OK;
    const com_ptr<CAsynTimerEvents> killed = std::move(timer_sink_);
    // Cleared before the frame is called, so a late OnTimer finds null and cannot reach a
    // destroyed object.
    killed->handler = nullptr;
    return module_frame ? module_frame->KillTimers(killed.get()) : S_OK; // no frame, no timers
}

} // namespace plugin_support
