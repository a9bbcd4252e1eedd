// Events, threads and timers, and waiting for them. All times count in ticks (clock.h).
#pragma once

#include "platform/handle.h"

#include <cstddef>
#include <functional>
#include <span>

namespace platform {

inline constexpr std::uint32_t infinite = 0xFFFFFFFF;

// An automatic event releases one waiter and resets itself; a manual one stays set until it is reset.
enum class reset { manual, automatic };

// The functions that create an object return an empty handle on failure, with the reason in last_error().
unique_handle create_event(reset mode, bool set = false);

// Both are thread-safe, and return false if the handle is not an event.
bool set_event(handle event);   // has no effect on an event that is already set
bool reset_event(handle event); // a waiter that has not woken up yet may miss the signal

// Runs `body` on a new thread. The returned handle is signalled once the thread has ended, and stays so.
unique_handle start_thread(std::function<void()> body);

// Thread ids are never 0 and never reused.
std::uint32_t thread_id(handle thread);
std::uint32_t current_thread_id();

// Creates a periodic timer. It is signalled after each period, and reset by the wait that it ends.
unique_handle create_timer(std::uint32_t milliseconds);

void sleep(std::uint32_t milliseconds);

enum class wait_status { signalled, timed_out, failed };

struct wait_result {
    wait_status status;
    std::size_t index; // of the object that was signalled
};

// Waits until one of up to 64 objects is signalled, and returns the lowest index if several are. Fails at
// once, with the reason in last_error(), if a handle is not a waitable object.
wait_result wait_any(std::span<const handle> objects, std::uint32_t milliseconds = infinite);
wait_status wait(handle object, std::uint32_t milliseconds = infinite);

// Returns a descriptor that is readable while the object is signalled, for event loops that wait for
// descriptors. It belongs to the object. Returns -1 if this is not a waitable object.
int wait_descriptor(handle object);

} // namespace platform
