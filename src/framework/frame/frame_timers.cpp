#include "framework/frame/frame_timers.h"

namespace framework {

HRESULT frame_timers::set(IAsynTimerEvents* sink, std::uint32_t id, std::uint32_t milliseconds, bool repeat) {
    if (!sink || (repeat && milliseconds == 0) || milliseconds >= timer_manager::max_milliseconds)
        return E_INVALIDARG;
    if (!spare_) spare_ = new_timer();
    spare_.key() = {sink, id};
    auto [timer, added, refused] = timers_.insert(std::move(spare_));
    if (!added) {
        spare_ = std::move(refused);
        return E_UNEXPECTED;
    }
    timer->second.sink = sink;
    timer->second.id = id;
    timer->second.repeat = repeat;
    manager_.set_timer(timer->second, milliseconds, repeat);
    return S_OK;
}

frame_timers::timer_map::node_type frame_timers::new_timer() {
    timer_map scratch;
    return scratch.extract(scratch.try_emplace({}, *this).first);
}

// A one-shot timer is removed before its sink is called, so the sink may set it again.
void frame_timers::fire(const CAsynFrameTimer& due) {
    const com_ptr<IAsynTimerEvents> sink = due.sink;
    const std::uint32_t id = due.id;
    if (!due.repeat) kill(sink.get(), id);
    sink->OnTimer(id);
}

HRESULT frame_timers::kill(IAsynTimerEvents* sink, std::uint32_t id) {
    const auto found = timers_.find({sink, id});
    if (found == timers_.end()) return E_UNEXPECTED;
    erase(found);
    return S_OK;
}

HRESULT frame_timers::kill_all(IAsynTimerEvents* sink) {
    const com_ptr<IAsynTimerEvents> hold(sink); // its destructor might kill timers too
    for (auto next = timers_.lower_bound({sink, 0}); next != timers_.end() && next->first.first == sink;)
        next = erase(next);
    return S_OK;
}

frame_timers::timer_map::iterator frame_timers::erase(timer_map::iterator timer) {
    manager_.kill_timer(timer->second);
    const auto next = std::next(timer);
    spare_ = timers_.extract(timer);
    spare_.mapped().sink = nullptr;
    return next;
}

void frame_timers::abandon_all() {
    for (auto& [name, timer] : timers_) {
        manager_.kill_timer(timer);
        timer.sink.detach();
    }
    timers_.clear();
}

} // namespace framework
