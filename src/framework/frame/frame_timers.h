#pragma once

#include "framework/frame/timer_manager.h"
#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_timer_events.h"

#include <utility>

namespace framework {

// The timers of a frame's clients, keyed by sink and timer id. Each holds a reference to its sink. Frame
// thread only.
class frame_timers {
public:
    explicit frame_timers(timer_manager& manager) : manager_(manager) {}
    ~frame_timers() { abandon_all(); }

    HRESULT set(IAsynTimerEvents* sink, std::uint32_t id, std::uint32_t milliseconds, bool repeat);
    HRESULT kill(IAsynTimerEvents* sink, std::uint32_t id);
    HRESULT kill_all(IAsynTimerEvents* sink);

    // Drops all timers without calling or releasing their sinks, whose libraries may have been unloaded.
    void abandon_all();

private:
    using key = std::pair<IAsynTimerEvents*, std::uint32_t>;

    struct CAsynFrameTimer final : timeout_handler {
        explicit CAsynFrameTimer(frame_timers& owner) : owner(owner) {}

        void on_timeout() override { owner.fire(*this); }

        frame_timers& owner;
        com_ptr<IAsynTimerEvents> sink;
        std::uint32_t id = 0;
        bool repeat = false;
    };

    using timer_map = std::map<key, CAsynFrameTimer>;

    timer_map::node_type new_timer();
    timer_map::iterator erase(timer_map::iterator timer);
    void fire(const CAsynFrameTimer& due);

    timer_manager& manager_;
    timer_map timers_;
    timer_map::node_type spare_; // the last killed timer's node, reused to save an allocation
};

} // namespace framework
