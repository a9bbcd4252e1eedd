#pragma once

#include "platform/threads/clock.h"

#include <array>
#include <cstdint>
#include <map>
#include <string>

namespace ferrant {

// The counters of a download over all its runs. The progress file keeps them, and the report to the hub reads
// them. The download time runs from construction on.
struct hub_statistic {
    static constexpr std::size_t download_time = 0; // the counter of milliseconds, up to `last_tick`

    std::uint64_t total = 0;
    std::uint32_t value = 0;
    std::array<std::uint32_t, 20> counters{};
    std::map<std::string, std::uint64_t> named_counters; // received bytes by the name of their source
    std::uint32_t last_tick = platform::tick();          // not stored

    void reset() { *this = {}; }
    void add_named(const std::string& name, std::uint64_t amount) { named_counters[name] += amount; }
    std::uint64_t get_total() const { return total; }

    // Returns the download time up to now.
    std::uint32_t elapsed_milliseconds() const {
        return counters[download_time] + (platform::tick() - last_tick);
    }
    std::uint32_t elapsed_seconds() const { return elapsed_milliseconds() / 1000; }
};

} // namespace ferrant
