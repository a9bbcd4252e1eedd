#pragma once

#include "download/cache/cache_strategy.h"

namespace brundle {

// Reads rest ranges: the bytes of a cached page that are valid but only on the disk. When a unit has none
// left, it notifies the sink, and has the unit flushed if that is complete.
//
// Every rest range of a unit with a file is being read, or its read has failed and was reported.
class rest_range_read_manager {
public:
    rest_range_read_manager(unit_table& units, io_manager& io, const cache_strategy& strategy)
        : units_(units), io_(io), strategy_(strategy) {}

    // Starts reading the unit's new rest ranges, if it has a file.
    void read_new(file_io_unit& unit);
    // Does the same, and tries again where a read has failed.
    void read_new_and_failed(file_io_unit& unit);
    void forget_unit(unit_id unit) { progress_.erase(unit); }

private:
    struct progress {
        std::size_t pages_outstanding = 0;
        range_queue done;
        bool failed = false;
    };

    void on_read_end(io_request& request, io_result result);

    unit_table& units_;
    io_manager& io_;
    const cache_strategy& strategy_;
    std::map<unit_id, progress> progress_;
};

} // namespace brundle
