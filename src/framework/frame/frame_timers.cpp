#include "framework/frame/frame_timers.h"

namespace framework {

// A timer that fires once is gone before its sink hears of it, so the sink may set it again.
void frame_timers::CAsynFrameTimer::on_timeout() {
    const com_ptr<IAsynTimerEvents> sink = sink_;
    const std::uint32_t id = id_;
    if (!repeat_) owner_.kill(sink.get(), id); // this object with it
    sink->OnTimer(id);
}

HRESULT frame_timers::set(IAsynTimerEvents* sink, std::uint32_t id, std::uint32_t milliseconds, bool repeat) {
    if (!sink || (repeat && milliseconds == 0) || milliseconds >= timer_manager::max_milliseconds)
        return E_INVALIDARG;
    const key name(sink, id);
    const auto [timer, added] = timers_.try_emplace(name, *this, name, repeat);
    if (!added) return E_UNEXPECTED;
    manager_.set_timer(timer->second, milliseconds, repeat);
    return S_OK;
}

HRESULT frame_timers::kill(IAsynTimerEvents* sink, std::uint32_t id) {
    const auto found = timers_.find({sink, id});
    if (found == timers_.end()) return E_UNEXPECTED;
    erase(found);
    return S_OK;
}

HRESULT frame_timers::kill_all(IAsynTimerEvents* sink) {
    const com_ptr<IAsynTimerEvents> hold(sink); // its end might kill timers too
    for (auto next = timers_.lower_bound({sink, 0}); next != timers_.end() && next->first.first == sink;)
        next = erase(next);
    return S_OK;
}

frame_timers::timer_map::iterator frame_timers::erase(timer_map::iterator timer) {
    manager_.kill_timer(timer->second);
    return timers_.erase(timer);
}

void frame_timers::forget_all() {
    for (auto& [name, timer] : timers_) {
        manager_.kill_timer(timer);
        timer.forget_sink();
    }
    timers_.clear();
}

} // namespace framework
