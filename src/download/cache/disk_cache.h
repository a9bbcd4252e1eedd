#pragma once

#include "download/cache/flush_manager.h"
#include "download/cache/rest_range_read_manager.h"

namespace brundle {

// The cache behind IFileIoSystem, which documents its operations. It carries each of them through its parts,
// and keeps the limits. Everything runs on the frame thread.
//
// Between calls and callbacks no page is due, at most the flush threshold is ready, and while the cache is
// full either a write is under way or no page can be written.
class disk_cache {
public:
    explicit disk_cache(file_factory files);

    unit_table& units() { return units_; }
    space_waiters& waiters() { return waiters_; }

    void attach_file(unit_id unit, file_options file, const range_queue& held);
    void set_size(unit_id unit, std::uint64_t file_size);
    void close(unit_id unit);

    void write(unit_id unit, const char* data, range bytes);
    bool can_accept_data() const;
    void discard(unit_id unit, const range_queue& ranges);
    void force_flush(std::span<const unit_id> units);

    std::uint64_t read(unit_id unit, char* buffer, range bytes, std::int32_t speed);
    std::uint64_t read_now(unit_id unit, char* buffer, range bytes);
    void pre_read(unit_id unit, range bytes);

    void set_buffer_size(std::uint32_t bytes);
    void set_flush_threshold(std::uint32_t bytes);

    // Asserts that, at the end of a call. A call from inside a callback may leave it to the callback's end.
    void check_limits() const;

private:
    void apply_flush_rule();
    void wake_waiters_if_room();

    std::size_t flush_threshold_pages_;
    std::size_t buffer_limit_pages_;
    unit_table units_;
    io_manager io_{units_, [this] { apply_flush_rule(); }};
    cache_strategy strategy_{units_, io_, flush_threshold_pages_};
    rest_range_read_manager rest_reader_{units_, io_, strategy_};
    space_waiters waiters_;
    flush_manager flushes_{units_, io_, strategy_, waiters_};
};

} // namespace brundle
