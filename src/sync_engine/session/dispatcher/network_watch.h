#pragma once

#include "platform/threads/clock.h"

#include <optional>

namespace halvesta {

enum class network_change {
    none,
    returned, // after a time without a way to the service; connections may have survived that
    lost      // the computer has slept or is in another network: connections are dead, but nothing says so
};

// Notices what silently ends connections to the service.
class network_watch {
public:
    // Returns what has happened since the last call. It must be called every few seconds: if it was not, the
    // computer has slept, or this process was stopped. `server` is the service's address in network byte
    // order, once it is known.
    network_change look(std::optional<std::uint32_t> server);

private:
    std::chrono::milliseconds last_look_ = platform::time_since_boot();
    std::optional<std::uint32_t> server_;
    std::uint32_t own_address_ = 0; // the last one that led to the server; 0 if there was none yet
    bool is_cut_off_ = false;
};

} // namespace halvesta
