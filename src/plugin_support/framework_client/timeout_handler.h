#pragma once

#include "interfaces/frame/asyn_timer_events.h"
#include "platform/com/com_object.h"

#include <algorithm>

namespace plugin_support {

inline constexpr std::uint32_t MAX_TIMER_MILLISECOND = 86'399'990; // just under a day

// Returns the nearest period that a timer accepts.
constexpr std::uint32_t timer_period(std::int64_t milliseconds) {
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(milliseconds, 1, MAX_TIMER_MILLISECOND));
}

// The base class of objects with timers, whose ids are per object. Frame thread only.
class timeout_handler {
public:
    timeout_handler(const timeout_handler&) = delete;
    timeout_handler& operator=(const timeout_handler&) = delete;

    // Starts a timer. Fails if one with this id is already set.
    HRESULT set_timer(std::uint32_t timer_id, std::uint32_t milliseconds, bool repeat);
    // Starts a timer in place of any with this id. The period must be from 1 to MAX_TIMER_MILLISECOND.
    HRESULT restart_timer(std::uint32_t timer_id, std::uint32_t milliseconds, bool repeat);
    HRESULT kill_timer(std::uint32_t timer_id);
    HRESULT kill_timers();

protected:
    timeout_handler() = default;
    virtual ~timeout_handler() { kill_timers(); }

    virtual void on_timeout(std::uint32_t timer_id) = 0;

private:
    class CAsynTimerEvents final : public platform::com_object<IAsynTimerEvents> {
    public:
        HRESULT OnTimer(std::uint32_t timer_id) override {
            if (handler) handler->on_timeout(timer_id);
            return S_OK;
        }

        timeout_handler* handler = nullptr; // null after kill_timers
    };

    com_ptr<CAsynTimerEvents> timer_sink_; // exists from the first set_timer until kill_timers
};

} // namespace plugin_support
