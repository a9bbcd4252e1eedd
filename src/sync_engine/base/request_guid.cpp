/*
 * Builds a 16-byte identifier as raw bytes, not text, so the string may contain zeros.
 */
#include "sync_engine/base/request_guid.h"

#include "platform/process/machine.h"
#include "platform/threads/clock.h"

#include <ctime>

namespace halvesta {

std::string make_request_guid() {
    if (const std::optional<guid> id = platform::create_guid())
        return {reinterpret_cast<const char*>(&*id), sizeof *id};
    // Without a system GUID, clock values fill four 32-bit words, again 16 bytes.
    const auto time = static_cast<std::uint32_t>(std::time(nullptr));
    const std::uint32_t words[] = {platform::tick(), time, platform::tick(), time};
    return {reinterpret_cast<const char*>(words), sizeof words};
}

} // namespace halvesta
