#pragma once

#include "plugin_support/com/lock.h"

#include <cstdint>
#include <string>
#include <vector>

namespace ferrant {

// The dispatch states of a source that the task code tells apart.
struct p2sp_resource {
    enum state : std::int32_t { IDLE = 0, DISPATCHED = 1, DOWNLOADING = 2, FAILED = 4 };
};

// The figures of one download source, as clients get them.
struct resource_entry {
    std::int32_t state = p2sp_resource::IDLE;
    std::string url;
    std::uint64_t received_bytes = 0;
    std::uint64_t second_bytes = 0; // as in ISubTask::GetByteTotals
    std::uint32_t connection_peak = 0;
};

// The figures of all sources of a task, in the order in which they were added. An entry keeps its index for
// good; an index that `add` has not returned fails an assertion. Any thread may call.
class resource_info_ex {
public:
    struct totals {
        std::uint64_t received_bytes = 0;
        std::uint64_t second_bytes = 0;

        totals& operator+=(const totals& other) {
            received_bytes += other.received_bytes;
            second_bytes += other.second_bytes;
            return *this;
        }
    };

    // Borrows the mutex of the record that it is a part of.
    explicit resource_info_ex(plugin_support::mutex& lock) : lock_(lock) {}

    // Appends an entry and returns its index.
    std::uint32_t add(std::string url);
    resource_entry get(std::uint32_t index) const;
    std::uint32_t size() const;

    void set_state(std::uint32_t index, std::int32_t state);
    void add_bytes(std::uint32_t index, std::uint64_t received, std::uint64_t second);
    // Stores the connection count if it is the highest so far.
    void raise_peak(std::uint32_t index, std::uint32_t connections);

    // Returns the byte counts summed over all entries.
    totals get_totals() const;
    std::uint32_t count_downloading() const;

private:
    std::size_t checked(std::uint32_t index) const;

    plugin_support::mutex& lock_;
    std::vector<resource_entry> entries_;
    totals totals_;
};

} // namespace ferrant
