// DNS look-ups for callers that wait on an event. Thread-safe.
#pragma once

#include "platform/handle.h"

#include <cstdint>

inline constexpr std::uint32_t sync_dns_guard = 0x444E5331; // every caller must pass this

#pragma GCC visibility push(default)
extern "C" {

// Starts a look-up and sets the event when it completes, possibly before this returns. Returns its handle, or
// 0 if the guard is wrong. Every handle must be released with sync_dns_cancel.
std::intptr_t sync_dns_request(const char* host, platform::handle event, std::uint32_t guard);

// Returns 5 while the look-up is pending, then 0 on success, 1 if every attempt failed, 2 if the service has
// stopped, 3 if the host is empty, or 7 if it failed recently. Returns -1 for an unknown handle.
std::int32_t sync_dns_result(std::intptr_t lookup);

std::uint32_t sync_dns_count(std::intptr_t lookup);

// Writes an address in dotted form, at most 15 characters and a NUL. Returns 0, or -1 with an empty string if
// there is no such address or the buffer is too small.
std::int32_t sync_dns_address(std::intptr_t lookup, std::uint32_t index, char* buffer, std::uint32_t size);

// Releases a look-up; if it is still pending, its event will not be set. Returns -1 for an unknown handle.
std::int32_t sync_dns_cancel(std::intptr_t lookup);
}
#pragma GCC visibility pop
