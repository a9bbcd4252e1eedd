#pragma once

#include "framework/frame/timer_manager.h"
#include "interfaces/asyn_timer_events.h"
#include "interfaces/com_ptr.h"

#include <utility>

namespace framework {

// The timers that a frame's clients have set, each known by its sink and its number. For the frame thread
// only.
class frame_timers {
public:
    explicit frame_timers(timer_manager& manager) : manager_(manager) {}
    ~frame_timers() { forget_all(); }

    HRESULT set(IAsynTimerEvents* sink, std::uint32_t id, std::uint32_t milliseconds, bool repeat);
    HRESULT kill(IAsynTimerEvents* sink, std::uint32_t id);
    HRESULT kill_all(IAsynTimerEvents* sink);

    // Nobody hears of what is still set, and no sink is touched: its library may be gone.
    void forget_all();

private:
    using key = std::pair<IAsynTimerEvents*, std::uint32_t>;

    class CAsynFrameTimer final : public timeout_handler {
    public:
        CAsynFrameTimer(frame_timers& owner, const key& name, bool repeat)
            : owner_(owner), sink_(name.first), id_(name.second), repeat_(repeat) {}

        void on_timeout() override;
        void forget_sink() { sink_.detach(); }

    private:
        frame_timers& owner_;
        com_ptr<IAsynTimerEvents> sink_;
        std::uint32_t id_;
        bool repeat_;
    };

    using timer_map = std::map<key, CAsynFrameTimer>;

    timer_map::iterator erase(timer_map::iterator timer);

    timer_manager& manager_;
    timer_map timers_;
};

} // namespace framework
