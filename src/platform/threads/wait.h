// Events, threads and timers, and waiting for them.
#pragma once

#include "platform/handle.h"

#include <cstddef>
#include <functional>
#include <span>

namespace platform {

inline constexpr std::uint32_t infinite = 0xFFFFFFFF;

// An automatic event lets one waiter through and is clear again; a manual one stays set until it is reset.
enum class reset { manual, automatic };

unique_handle create_event(reset mode, bool set = false);
bool set_event(handle event);   // from any thread; setting a set event changes nothing
bool reset_event(handle event); // a waiter that is still to wake up may sleep on

// Runs the body on a thread of its own. The handle is signalled once the thread has ended, and stays so.
unique_handle start_thread(std::function<void()> body);

// Ids of threads are not 0 and not used twice.
std::uint32_t thread_id(handle thread);
std::uint32_t current_thread_id();

// Signalled every so many milliseconds, and cleared by each wait that it ends.
unique_handle create_timer(std::uint32_t milliseconds);

void sleep(std::uint32_t milliseconds);

enum class wait_status { signalled, timed_out, failed };

struct wait_result {
    wait_status status;
    std::size_t index; // of the object that was signalled
};

// Waits until one of up to 64 objects is signalled: the first in the list wins when several are. Fails at
// once, with the reason in last_error(), when an id names nothing that can be waited for.
wait_result wait_any(std::span<const handle> objects, std::uint32_t milliseconds = infinite);
wait_status wait(handle object, std::uint32_t milliseconds = infinite);

} // namespace platform
