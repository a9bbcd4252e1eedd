#pragma once

#include "plugin_support/base/assertion.h"

#include <cstdint>
#include <map>
#include <optional>

namespace framework {

// A timer whose callback runs on the frame thread.
class timeout_handler {
public:
    virtual void on_timeout() = 0;

protected:
    timeout_handler() = default;
    timeout_handler(const timeout_handler&) = delete;
    timeout_handler& operator=(const timeout_handler&) = delete;
    ~timeout_handler() { debug_assert(!armed_); } // kill it first

private:
    friend class timer_manager;

    std::multimap<std::uint64_t, timeout_handler*>::iterator entry_; // valid while it is armed
    bool armed_ = false;
    std::uint32_t interval_ = 0; // 0 for a one-shot timer
};

// Is notified of every timer that is set. Needed when timers can be set while another thread does the
// waiting.
class timer_alarm {
public:
    // Asks for a call of fire_first once the tick has reached `due`.
    virtual void wake_by(std::uint64_t due) = 0;

protected:
    ~timer_alarm() = default;
};

// All timers of one frame, ordered by due time; timers due at the same tick fire in the order in which they
// were set. Frame thread only.
class timer_manager {
public:
    // Every interval must be shorter than this: one day.
    static constexpr std::uint32_t max_milliseconds = 24 * 60 * 60 * 1000;

    // Arms the timer, or restarts it if it is armed already.
    void set_timer(timeout_handler& timer, std::uint32_t milliseconds, bool repeat = false);
    // Disarms the timer, if it is armed.
    void kill_timer(timeout_handler& timer);

    // Fires the earliest timer if it is due; a repeating one is first re-armed, counting from now. Returns
    // how long the caller may wait: 0 after firing, the milliseconds until the next timer is due, or
    // `infinite`.
    std::uint32_t fire_first();
    // Returns the tick at which the earliest timer is due.
    std::optional<std::uint64_t> first_due() const;

    void set_alarm(timer_alarm* alarm) { alarm_ = alarm; }

    // Disarms all timers without calling them.
    void disarm_all();

private:
    std::multimap<std::uint64_t, timeout_handler*> queue_; // keyed by due tick
    decltype(queue_)::node_type spare_; // the last killed timer's node, reused to save an allocation
    timer_alarm* alarm_ = nullptr;
};

} // namespace framework
