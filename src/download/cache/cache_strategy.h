#pragma once

#include "download/cache/io_manager.h"
#include "plugin_support/framework_client/timeout_handler.h"

namespace brundle {

// Decides when and how much is fetched for readers, and when clean pages are released.
//
// A read that misses is wanted until it is sent, and then being read until it ends. Its first byte stays in
// one of these two sets until the unit's sink has been notified of it, or it is discarded.
class cache_strategy : private plugin_support::timeout_handler {
public:
    cache_strategy(unit_table& units, io_manager& io, std::size_t flush_threshold_pages);

    // Both return the bytes copied, 0 when a notice will follow, or IFileIoSystem::not_valid.
    std::uint64_t read(unit_id unit, char* buffer, range bytes, std::int32_t speed);
    std::uint64_t read_now(unit_id unit, char* buffer, range bytes);
    void pre_read(unit_id unit, range bytes);
    // Stops the read timer and sends all wanted reads.
    void send_reads();
    // Returns false if wanted reads would never be sent, or the read timer runs for nothing.
    bool is_timer_set_for_wanted_reads() const { return wanted_.empty() != read_timer_due_.has_value(); }
    // Returns true if a read that has not been sent yet waits for some of the bytes.
    bool is_wanted(unit_id unit, const range_queue& bytes) const;

    void drop_wanted(unit_id unit, const range_queue& ranges);
    void forget_unit(unit_id unit);

    // Releases the oldest clean pages until at most `limit` pages are alive, or none can go.
    void release_down_to(std::size_t limit);
    void set_memory_mark(std::size_t flush_threshold_pages) { memory_mark_ = 2 * flush_threshold_pages; }

private:
    // Times are in milliseconds.
    struct read_settings {
        read_settings();

        std::uint32_t default_wait;
        std::uint32_t max_wait;
        std::uint32_t pre_read_wait;
        std::uint32_t release_period;
        std::uint32_t overdue_time;
        std::uint32_t speed_grow_rate;
        std::uint64_t read_ahead_bytes;
        std::uint64_t aim_bytes;
        std::uint64_t max_waiting_bytes;
    };

    std::uint32_t wait_for_speed(std::int32_t speed) const;
    void send_reads_within(std::uint32_t wait);
    void stop_read_timer();
    range_queue missing_with_read_ahead(const file_io_unit& unit, const range_queue& wanted) const;
    void on_read_end(io_request& request, io_result result);
    void release_pass();
    void on_timeout(std::uint32_t timer_id) override;

    unit_table& units_;
    io_manager& io_;
    const read_settings settings_;
    std::size_t memory_mark_ = 0; // above this many pages, the release timer drops written ones early

    std::map<unit_id, range_queue> wanted_;  // no entry is empty
    std::map<unit_id, range_queue> reading_; // the payloads of the reads under way
    std::uint64_t waiting_bytes_ = 0;        // asked for since reads were last sent
    std::optional<std::uint64_t> read_timer_due_;
};

} // namespace brundle
