#pragma once

#include "download/cache/cache_strategy.h"
#include "download/cache/space_waiters.h"

#include <span>

namespace brundle {

// Runs flushes. A flush writes a batch of dirty pages, one request for each run of adjacent ones. When the
// last has ended it reports to the units' sinks, wakes the space waiters, and marks what complete units still
// have to write as due.
//
// A flush stays listed until all that is over, so a unit that a sink closes or a range that it discards is
// not reported afterwards.
class flush_manager {
public:
    flush_manager(unit_table& units, io_manager& io, cache_strategy& strategy, space_waiters& waiters)
        : units_(units), io_(io), strategy_(strategy), waiters_(waiters) {}

    // Flushes the pages of all units that are in the given states, if there are any. Calls no sink.
    void flush(std::initializer_list<page_state> states);
    // Marks the units' dirty pages as due and flushes those that can be written now. Every unit gets a
    // report; without any write, at once.
    void force_flush(std::span<const unit_id> units);

    void drop_ranges(unit_id unit, const range_queue& ranges);
    void forget_unit(unit_id unit);

private:
    struct unit_report {
        range_queue written;
        std::optional<std::uint32_t> error;
    };
    struct flush_request {
        std::map<unit_id, unit_report> reports;
        std::size_t pages_outstanding = 0;
    };
    using flush_iterator = std::list<flush_request>::iterator;

    bool start_writes(flush_iterator flush, std::initializer_list<page_state> states);
    void on_write_end(flush_iterator flush, io_request& request, io_result result);
    void report(const flush_request& flush);
    void report_written(const flush_request& flush, IFileIoSystemEvents* sink,
                        std::span<const unit_id> units);

    unit_table& units_;
    io_manager& io_;
    cache_strategy& strategy_;
    space_waiters& waiters_;
    std::list<flush_request> flushes_;
};

} // namespace brundle
