// Look-ups for callers that wait for an event. From any thread.
#pragma once

#include "platform/handle.h"

#include <cstdint>

inline constexpr std::uint32_t sync_dns_guard = 0x444E5331; // what every caller passes

#pragma GCC visibility push(default)
extern "C" {

// Looks up a host and sets the event when that has ended, maybe before this returns. The result is the
// look-up's handle, or 0 when the guard is wrong. Every handle is given back with sync_dns_cancel.
std::intptr_t sync_dns_request(const char* host, platform::handle event, std::uint32_t guard);

// 5 until the look-up has ended, then 0 when it brought addresses, or why it did not: every try failed (1),
// the service has stopped (2), the host is empty (3) or it failed a moment ago (7). -1 for no such handle.
std::int32_t sync_dns_result(std::intptr_t lookup);

std::uint32_t sync_dns_count(std::intptr_t lookup);

// Writes an address in its dotted form, at most 15 characters and their end. -1, and an empty text, when
// there is no such address or not enough room.
std::int32_t sync_dns_address(std::intptr_t lookup, std::uint32_t index, char* buffer, std::uint32_t size);

// The event of a look-up that has not ended will not be set. -1 for no such handle.
std::int32_t sync_dns_cancel(std::intptr_t lookup);
}
#pragma GCC visibility pop
