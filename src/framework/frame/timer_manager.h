#pragma once

#include <cstdint>
#include <map>

namespace framework {

// Something to do on the frame thread at a certain time. Its owner kills it before it goes away.
class timeout_handler {
public:
    virtual void on_timeout() = 0;

protected:
    timeout_handler() = default;
    timeout_handler(const timeout_handler&) = delete;
    timeout_handler& operator=(const timeout_handler&) = delete;
    ~timeout_handler() = default;

private:
    friend class timer_manager;

    std::multimap<std::uint64_t, timeout_handler*>::iterator place_; // while it is armed
    bool armed_ = false;
    std::uint32_t interval_ = 0; // of a repeating one
};

// Every timer of one frame, by the time at which it is due; those due at the same time keep the order in
// which they were set. For the frame thread only.
class timer_manager {
public:
    // Intervals are shorter than a day.
    static constexpr std::uint32_t max_milliseconds = 24 * 60 * 60 * 1000;

    // An armed timer starts anew.
    void set_timer(timeout_handler& timer, std::uint32_t milliseconds, bool repeat = false);
    void kill_timer(timeout_handler& timer); // also one that is not armed

    // Fires the first timer if it is due: one that repeats is armed again before, counted from now. Returns
    // the milliseconds until the next look is worth while, or `infinite`.
    std::uint32_t fire_first();

    // Nobody hears of what is still armed.
    void forget_all();

private:
    std::multimap<std::uint64_t, timeout_handler*> queue_; // by the tick at which they are due
    decltype(queue_)::node_type spare_; // of the last one killed, for the next: most timers are set again
};

} // namespace framework
