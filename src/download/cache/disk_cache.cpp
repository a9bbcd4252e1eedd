/*
 * Coordinates the units, reads, writes and page releases of the cache. An operation such as
 * discard first changes the unit, then brings pending reads and writes into line with it, and ends
 * with apply_flush_rule, which starts writes as the limits demand. Space waiters are notified when
 * an operation may have made room. Both limits are kept in pages, though settings give them in
 * megabytes and callers in bytes.
 */
#include "download/cache/disk_cache.h"

#include "plugin_support/host_access/setting.h"

namespace brundle {
namespace {

constexpr std::size_t min_thresholds_per_buffer = 4;

std::size_t pages_of_setting(std::string_view key, std::int32_t fallback_megabytes) {
    const auto megabytes = static_cast<std::uint32_t>(
        plugin_support::module_setting.get_int("CFileIoSystemImp", key, fallback_megabytes));
    // The 64-bit shift keeps large settings from overflowing: 4096 MB would already become 0 in 32
    // bits.
    return (std::uint64_t{megabytes} << 20) / page_size;
}

} // namespace

disk_cache::disk_cache(file_factory files)
    : flush_threshold_pages_(pages_of_setting("flush_threshold", 8)),
      buffer_limit_pages_(pages_of_setting("buffer_size", 100)), units_(std::move(files)) {}

void disk_cache::attach_file(unit_id unit, file_options file, const range_queue& held) {
    units_[unit].attach_file(std::move(file), held);
    io_.drop_ranges(unit, io_type::write, held); // an interrupted write need not be repeated for them
    // The new file may supply rest ranges whose earlier reads failed, so those are tried again
    // too.
    rest_reader_.read_new_and_failed(units_[unit]);
    apply_flush_rule();
    wake_waiters_if_room();
}

void disk_cache::set_size(unit_id unit, std::uint64_t file_size) {
    units_[unit].set_size(file_size);
    // Size 0 stands for an unknown size, so it cuts nothing off.
    if (file_size != 0) discard(unit, range(file_size, range::open));
    apply_flush_rule();
}

void disk_cache::close(unit_id unit) {
    units_.close(unit);
    rest_reader_.forget_unit(unit);
    io_.cancel_unit(unit);
    strategy_.forget_unit(unit);
    flushes_.forget_unit(unit);
    wake_waiters_if_room();
}

void disk_cache::write(unit_id unit, const char* data, range bytes) {
    // Makes room before store allocates pages. The data is taken even when can_accept_data is
    // false; holding back is up to the writer.
    strategy_.release_down_to(buffer_limit_pages_);
    units_[unit].store(bytes, data);
    rest_reader_.read_new(units_[unit]);
    apply_flush_rule();
}

bool disk_cache::can_accept_data() const {
    // Clean pages count only while they are being written. With a limit of 100, 60 dirty pages and
    // 40 being written still leave the cache open, and one more closes it.
    return units_.records().dirty_pages() + io_.pages_being_written() <= buffer_limit_pages_;
}

void disk_cache::discard(unit_id unit, const range_queue& ranges) {
    units_[unit].discard(ranges);
    strategy_.drop_wanted(unit, ranges);
    flushes_.drop_ranges(unit, ranges);
    io_.drop_ranges(unit, io_type::read, ranges);
    io_.drop_ranges(unit, io_type::write, ranges);
    rest_reader_.read_new(units_[unit]);
    apply_flush_rule(); // a page may have lost its rest ranges
    wake_waiters_if_room();
}

void disk_cache::force_flush(std::span<const unit_id> units) {
    // Rest reads go first, because request_flush expects that no new rest range is still waiting
    // to be asked for.
    for (const unit_id unit : units) rest_reader_.read_new_and_failed(units_[unit]);
    flushes_.force_flush(units);
}

std::uint64_t disk_cache::read(unit_id unit, char* buffer, range bytes, std::int32_t speed) {
    const std::uint64_t result = strategy_.read(unit, buffer, bytes, speed);
    // Copying may have made pages releasable, so the limit is applied afterwards.
    strategy_.release_down_to(buffer_limit_pages_);
    return result;
}

std::uint64_t disk_cache::read_now(unit_id unit, char* buffer, range bytes) {
    const std::uint64_t result = strategy_.read_now(unit, buffer, bytes);
    strategy_.release_down_to(buffer_limit_pages_);
    return result;
}

// The range may be open-ended, and more than the cache holds is not worth fetching ahead.
void disk_cache::pre_read(unit_id unit, range bytes) {
    strategy_.pre_read(unit, {bytes.pos(), std::min(bytes.length(), buffer_limit_pages_ * page_size)});
    strategy_.release_down_to(buffer_limit_pages_);
}

void disk_cache::set_buffer_size(std::uint32_t bytes) {
    // The floor is four flush thresholds: with a threshold of 128 pages, a smaller buffer is
    // raised to 512 pages.
    buffer_limit_pages_ =
        std::max<std::size_t>(bytes / page_size, min_thresholds_per_buffer * flush_threshold_pages_);
    apply_flush_rule();
    wake_waiters_if_room();
}

void disk_cache::set_flush_threshold(std::uint32_t bytes) {
    flush_threshold_pages_ = bytes / page_size;
    strategy_.set_memory_mark(flush_threshold_pages_);
    apply_flush_rule();
}

// With a threshold of 128, 128 ready pages wait and the 129th causes a flush of them all. Due
// pages do not wait for that.
void disk_cache::apply_flush_rule() {
    using enum page_state;
    const data_record_repository& records = units_.records();
    if (!can_accept_data() && io_.pages_being_written() == 0)
        flushes_.flush({due, ready, partial}); // the writers have stopped, so these pages will not fill up
    else if (records.count(ready) > flush_threshold_pages_)
        flushes_.flush({due, ready});
    else if (records.count(due) != 0)
        flushes_.flush({due});
    check_limits();
}

void disk_cache::check_limits() const {
    using enum page_state;
    if (io_.is_reporting()) return;
    const data_record_repository& records = units_.records();
    debug_assert(records.count(due) == 0);
    debug_assert(records.count(ready) <= flush_threshold_pages_);
    // A full cache with no write under way is acceptable only if its dirty pages are all blocked,
    // so that no flush could help.
    debug_assert(can_accept_data() || io_.pages_being_written() != 0 ||
                 records.dirty_pages() == records.count(blocked));
    debug_assert(strategy_.is_timer_set_for_wanted_reads());
}

void disk_cache::wake_waiters_if_room() {
    if (can_accept_data()) waiters_.notify_later();
}

} // namespace brundle
