/*
 * Implements events and periodic timers as waitable objects that live in the object table and are
 * reached by handle. An event takes its flag and descriptor from signal_flag and adds the reset
 * mode; a timer is a timerfd that the kernel signals. Both create functions return an empty handle
 * if the descriptor cannot be made.
 */
#include "platform/internal/errno_table.h"
#include "platform/threads/internal/real_duration.h"
#include "platform/threads/internal/signal_flag.h"
#include "platform/threads/wait.h"

#include <sys/timerfd.h>

namespace platform {
namespace {

class event final : public signal_flag {
public:
    event(unique_descriptor wake, reset mode) : signal_flag(std::move(wake)), mode_(mode) {}

    // clear() tests and resets in one step, so an automatic event releases a single waiter, while
    // a manual one stays set for all.
    bool take_signal() override { return mode_ == reset::automatic ? clear() : is_signalled(); }

private:
    const reset mode_;
};

class timer final : public waitable {
public:
    explicit timer(unique_descriptor ticks) : ticks_(std::move(ticks)) {}

    int descriptor() const override { return ticks_.get(); }
    bool take_signal() override {
        std::uint64_t expirations;
        // Reading resets the count, so several periods missed in between give one signal. The
        // descriptor does not block: before the next expiry the read fails and the result is
        // false.
        return ::read(ticks_.get(), &expirations, sizeof expirations) == sizeof expirations;
    }

private:
    unique_descriptor ticks_;
};

} // namespace

unique_handle create_event(reset mode, bool set) {
    unique_descriptor wake = signal_flag::make_descriptor();
    if (!wake) return {};
    const auto made = std::make_shared<event>(std::move(wake), mode);
    // Set before the object enters the table, so nobody can find it unset.
    if (set) made->set();
    return unique_handle(add_object(made));
}

bool set_event(handle id) {
    const auto found = find<event>(id);
    if (found) found->set();
    return found != nullptr;
}

bool reset_event(handle id) {
    const auto found = find<event>(id);
    if (found) found->clear();
    return found != nullptr;
}

unique_handle create_timer(std::uint32_t milliseconds) {
    // A timerfd with a zero time would be disarmed and never fire.
    if (milliseconds == 0) {
        set_last_error(invalid_parameter);
        return {};
    }
    unique_descriptor ticks(::timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK));
    const std::int64_t nanoseconds = real_duration(milliseconds).count();
    // The rate at creation fixes the period: 1500 ms at rate 1 gives 1 s and 500,000,000 ns.
    const timespec period{nanoseconds / std::nano::den, nanoseconds % std::nano::den};
    // The first value is the repeat interval, the second the delay before the first expiry.
    const itimerspec schedule{period, period};
    if (!ticks || ::timerfd_settime(ticks.get(), 0, &schedule, nullptr) != 0) {
        fail_with_file_error();
        return {};
    }
    return unique_handle(add_object(std::make_shared<timer>(std::move(ticks))));
}

} // namespace platform
