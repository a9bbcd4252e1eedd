#include "download/cache/cache_strategy.h"

#include "interfaces/cache/file_io_system.h"
#include "platform/threads/clock.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/ranges/list_setters.h"

namespace brundle {
namespace {

enum timer : std::uint32_t { read_timer = 1, release_timer = 3 };

std::uint32_t read_setting(std::string_view key, std::int32_t fallback) {
    return static_cast<std::uint32_t>(
        plugin_support::module_setting.get_int("zu_file_io_system", key, fallback));
}

// A page is cached only by a read that brings all its valid bytes, so it is left out whole or not at all.
range_queue without_pages_being_read(range_queue missing, const range_queue& reading) {
    range_queue not_being_read, pages;
    missing.subtract_to(reading, not_being_read);
    for (const range& piece : not_being_read.ranges()) pages.add_range(whole_pages(piece));
    missing.intersect(pages);
    return missing;
}

} // namespace

cache_strategy::read_settings::read_settings()
    : default_wait(read_setting("wait_time_read", 300)),
      max_wait(read_setting("up_limit_wait_time_read", 1500)),
      pre_read_wait(read_setting("wait_time_pre_read", 350)),
      release_period(std::max(read_setting("wait_time_abandon", 2000), 1u)),
      overdue_time(read_setting("overdue_time", 20000)),
      speed_grow_rate(std::max(read_setting("speed_grow_rate", 2), 1u)),
      read_ahead_bytes(std::uint64_t{read_setting("extend_pages", 16)} * page_size),
      aim_bytes(read_ahead_bytes / std::max(read_setting("aim_rate_per_read", 2), 1u)),
      max_waiting_bytes(std::uint64_t{read_setting("limit_bytes_wait", 256)} << 10) {}

cache_strategy::cache_strategy(unit_table& units, io_manager& io, std::size_t flush_threshold_pages)
    : units_(units), io_(io) {
    set_memory_mark(flush_threshold_pages);
    set_timer(release_timer, settings_.release_period, true);
}

std::uint64_t cache_strategy::read(unit_id unit, char* buffer, range bytes, std::int32_t speed) {
    const std::uint64_t copied = units_[unit].copy_out(bytes, buffer).value_or(IFileIoSystem::not_valid);
    if (copied != 0) return copied;
    wanted_[unit].add_range(bytes);
    waiting_bytes_ += bytes.length();
    if (speed == IFileIoSystem::urgent || waiting_bytes_ >= settings_.max_waiting_bytes)
        send_reads();
    else
        send_reads_within(wait_for_speed(speed));
    return 0;
}

std::uint64_t cache_strategy::read_now(unit_id unit, char* buffer, range bytes) {
    const std::uint64_t copied = units_[unit].copy_out(bytes, buffer).value_or(IFileIoSystem::not_valid);
    if (copied != 0 || reading_[unit].contains(range(bytes.pos(), 1))) return copied;
    wanted_[unit].add_range(bytes);
    send_reads();
    return 0;
}

void cache_strategy::pre_read(unit_id unit, range bytes) {
    const range inside = units_[unit].clip(bytes);
    if (inside.length() == 0) return;
    wanted_[unit].add_range(inside);
    send_reads_within(settings_.pre_read_wait);
}

bool cache_strategy::is_wanted(unit_id unit, const range_queue& bytes) const {
    const auto wanted = wanted_.find(unit);
    return wanted != wanted_.end() && wanted->second.intersects(bytes);
}

void cache_strategy::drop_wanted(unit_id unit, const range_queue& ranges) {
    reading_[unit].subtract(ranges);
    const auto wanted = wanted_.find(unit);
    if (wanted == wanted_.end()) return;
    const std::uint64_t before = wanted->second.total_length();
    wanted->second.subtract(ranges);
    waiting_bytes_ -= std::min(waiting_bytes_, before - wanted->second.total_length());
    if (wanted->second.ranges().empty()) wanted_.erase(wanted);
    if (wanted_.empty()) stop_read_timer();
}

void cache_strategy::forget_unit(unit_id unit) {
    drop_wanted(unit, range());
    reading_.erase(unit);
}

// Returns the time in which a reader would take the aim bytes if its speed grew.
std::uint32_t cache_strategy::wait_for_speed(std::int32_t speed) const {
    const std::uint64_t grown = std::uint64_t{settings_.speed_grow_rate} * static_cast<std::uint32_t>(speed);
    const std::uint64_t wait = speed == 0 ? settings_.default_wait : settings_.aim_bytes * 1000 / grown;
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(wait, settings_.max_wait));
}

void cache_strategy::send_reads_within(std::uint32_t wait) {
    const std::uint64_t due = platform::tick64() + wait;
    if (read_timer_due_ && *read_timer_due_ <= due) return;
    stop_read_timer();
    if (failed(set_timer(read_timer, wait, false))) return send_reads();
    read_timer_due_ = due;
}

void cache_strategy::stop_read_timer() {
    if (std::exchange(read_timer_due_, std::nullopt)) kill_timer(read_timer);
}

void cache_strategy::send_reads() {
    stop_read_timer();
    waiting_bytes_ = 0;
    for (const auto& [unit, wanted] : std::exchange(wanted_, {})) {
        const range_queue missing =
            without_pages_being_read(missing_with_read_ahead(units_[unit], wanted), reading_[unit]);
        reading_[unit].unite(missing);
        io_.submit(make_read_requests(unit, missing, std::bind_front(&cache_strategy::on_read_end, this)));
    }
}

// Each run is at least one read-ahead window long, and takes in the ranges that begin inside that window.
range_queue cache_strategy::missing_with_read_ahead(const file_io_unit& unit,
                                                    const range_queue& wanted) const {
    range_queue missing;
    for (auto next = wanted.ranges().begin(); next != wanted.ranges().end();) {
        const std::uint64_t begin = next->pos();
        const std::uint64_t window_end = begin + settings_.read_ahead_bytes;
        std::uint64_t end = window_end;
        for (; next != wanted.ranges().end() && next->pos() <= window_end; ++next)
            end = std::max(end, next->end());
        missing.add_ranges(unit.missing_bytes(range::between(begin, end)).ranges());
    }
    return missing;
}

void cache_strategy::on_read_end(io_request& request, io_result result) {
    if (result.outcome == io_result::kind::cancelled || request.payload.ranges().empty()) return;
    file_io_unit& unit = units_[request.unit];
    reading_[unit.id()].remove_ranges(request.payload.ranges());

    range_queue pages;
    for (const range& piece : request.payload.ranges()) pages.add_range(unit.clip(whole_pages(piece)));
    const io_unit_ranges entry{unit.id(), plugin_support::range_queue_to_array(pages)};
    if (result.outcome == io_result::kind::completed) {
        unit.load(request);
        unit.sink()->OnReadCompleted(1, &entry);
    } else {
        unit.sink()->OnReadFailed(1, &entry, result.error);
    }
}

void cache_strategy::release_down_to(std::size_t limit) {
    const auto& releasable = units_.records().pages(page_state::releasable);
    while (page_memory::live_pages() > limit && !releasable.empty())
        units_[releasable.front().unit].release(releasable.front().index);
}

void cache_strategy::release_pass() {
    units_.for_each([&](file_io_unit& unit) { unit.release_stale(settings_.overdue_time); });
    if (page_memory::live_pages() > memory_mark_)
        units_.for_each(std::mem_fn(&file_io_unit::release_flushed));
}

void cache_strategy::on_timeout(std::uint32_t timer_id) {
    if (timer_id == release_timer) return release_pass();
    read_timer_due_.reset();
    send_reads();
}

} // namespace brundle
