#pragma once

#include <atomic>
#include <ctime>
#include <sched.h>

namespace yemmet {

// A spin lock for critical sections of a few dozen instructions. Uncontended, it costs one atomic exchange; a
// waiter spins briefly, then yields, then sleeps.
class quick_lock {
public:
    void lock() {
        if (taken_.exchange(true, std::memory_order_acquire)) wait();
    }
    void unlock() { taken_.store(false, std::memory_order_release); }

private:
    [[gnu::noinline, gnu::cold]] void wait() {
        constexpr int spins = 100, yields = 100;
        for (int tries = 0;
             taken_.load(std::memory_order_relaxed) || taken_.exchange(true, std::memory_order_acquire);
             ++tries) {
            if (tries < spins) continue;
            if (tries < spins + yields) {
                sched_yield();
            } else { // the owner may be a thread of lower priority, which only runs while this one sleeps
                const timespec moment{0, 50'000};
                clock_nanosleep(CLOCK_MONOTONIC, 0, &moment, nullptr);
            }
        }
    }

    std::atomic<bool> taken_ = false;
};

} // namespace yemmet
