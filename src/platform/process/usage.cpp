/*
 * Reports this process's processor time, memory and transfers from the kernel's own accounts.
 * Times come from getrusage; the rest is parsed from text files under /proc/self by one shared
 * reader, which succeeds only if it finds all the numbers asked for.
 */
#include "platform/process/usage.h"

#include <array>
#include <charconv>
#include <fstream>
#include <string>
#include <string_view>
#include <sys/resource.h>

namespace platform {
namespace {

// Fractions are dropped: 1 s and 2999 µs give 1002.
std::uint64_t to_milliseconds(const timeval& time) {
    return static_cast<std::uint64_t>(time.tv_sec) * 1000 + static_cast<std::uint64_t>(time.tv_usec) / 1000;
}

// Reads the numbers with these names from one of the kernel's lists, with lines such as "VmRSS: 2172 kB".
// Returns nullopt if one is missing.
template <std::size_t count>
std::optional<std::array<std::uint64_t, count>>
read_numbers(const char* file, const std::array<std::string_view, count>& names) {
    std::array<std::uint64_t, count> numbers{};
    std::size_t found = 0;
    std::ifstream list(file);
    for (std::string line; found < count && std::getline(list, line);) {
        // Without a colon the second search starts at npos and finds nothing, so the line is
        // skipped.
        const std::size_t colon = line.find(':'), digits = line.find_first_of("0123456789", colon);
        for (std::size_t i = 0; i < count; ++i)
            if (digits != line.npos && std::string_view(line).substr(0, colon) == names[i]) {
                // Parsing stops at the first non-digit, which leaves out the unit.
                std::from_chars(line.data() + digits, line.data() + line.size(), numbers[i]);
                // Counts matches, not distinct names, so this relies on each name occurring once
                // in the file.
                ++found;
            }
    }
    return found == count ? std::optional(numbers) : std::nullopt;
}

} // namespace

processor_time used_processor_time() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return {to_milliseconds(usage.ru_stime), to_milliseconds(usage.ru_utime)};
}

std::optional<memory_use> used_memory() {
    const auto sizes = read_numbers<3>("/proc/self/status", {"VmRSS", "RssAnon", "VmSwap"});
    if (!sizes) return std::nullopt;
    const auto [resident, anonymous, swapped] = *sizes; // in KiB
    return memory_use{resident * 1024, (anonymous + swapped) * 1024};
}

std::optional<transfer_counters> counted_transfers() {
    // The results come in the order of the names, whatever the order in the file, so the names
    // must match the bindings below.
    const auto counters = read_numbers<4>("/proc/self/io", {"syscr", "rchar", "syscw", "wchar"});
    if (!counters) return std::nullopt;
    const auto [read_count, read_bytes, write_count, write_bytes] = *counters;
    return transfer_counters{read_count, read_bytes, write_count, write_bytes};
}

} // namespace platform
