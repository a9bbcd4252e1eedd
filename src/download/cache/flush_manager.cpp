#include "download/cache/flush_manager.h"

#include "plugin_support/ranges/list_setters.h"

namespace brundle {

void flush_manager::flush(std::initializer_list<page_state> states) {
    const auto flush = flushes_.emplace(flushes_.end());
    if (!start_writes(flush, states)) flushes_.erase(flush);
}

void flush_manager::force_flush(std::span<const unit_id> units) {
    const auto flush = flushes_.emplace(flushes_.end());
    for (const unit_id unit : units) {
        units_[unit].request_flush();
        flush->reports.try_emplace(unit);
    }
    if (start_writes(flush, {page_state::due})) return;
    report(*flush);
    flushes_.erase(flush);
}

void flush_manager::drop_ranges(unit_id unit, const range_queue& ranges) {
    for (flush_request& flush : flushes_)
        if (const auto found = flush.reports.find(unit); found != flush.reports.end())
            found->second.written.subtract(ranges);
}

void flush_manager::forget_unit(unit_id unit) {
    for (flush_request& flush : flushes_) flush.reports.erase(unit);
}

// Returns false if there is nothing to write.
bool flush_manager::start_writes(flush_iterator flush, std::initializer_list<page_state> states) {
    std::vector<std::pair<unit_id, page_index>> pages;
    for (const page_state state : states)
        for (const data_record& page : units_.records().pages(state))
            pages.emplace_back(page.unit, page.index);
    if (pages.empty()) return false;
    std::ranges::sort(pages);

    const io_result_listener listener = std::bind_front(&flush_manager::on_write_end, this, flush);
    std::vector<io_request> requests;
    for (const auto& [unit, index] : pages) {
        if (requests.empty() || requests.back().unit != unit || !requests.back().continues_with(index)) {
            requests.push_back({io_type::write, unit, listener, index});
            flush->reports.try_emplace(unit);
        }
        units_[unit].begin_write(index, requests.back());
    }
    flush->pages_outstanding = pages.size();
    strategy_.send_reads(); // or they would queue behind the writes
    io_.submit(std::move(requests));
    return true;
}

void flush_manager::on_write_end(flush_iterator flush, io_request& request, io_result result) {
    using enum io_result::kind;
    if (result.outcome != cancelled) {
        units_[request.unit].end_write(request, result.outcome);
        unit_report& entry = flush->reports.at(request.unit);
        if (result.outcome == completed) entry.written.add_ranges(request.payload.ranges());
        if (result.outcome == failed) entry.error = result.error;
    }
    debug_assert(request.pages.size() <= flush->pages_outstanding);
    flush->pages_outstanding -= request.pages.size();
    if (flush->pages_outstanding != 0) return;

    report(*flush);
    for (const auto& [unit, entry] : flush->reports)
        if (units_[unit].is_complete()) units_[unit].request_flush();
    flushes_.erase(flush);
}

// Every call may take entries out of the flush's reports, so each is looked up again when its turn comes.
void flush_manager::report(const flush_request& flush) {
    std::map<IFileIoSystemEvents*, std::vector<unit_id>> succeeded_by_sink;
    std::vector<std::pair<unit_id, std::uint32_t>> errors;
    for (const auto& [unit, entry] : flush.reports) {
        if (entry.error)
            errors.emplace_back(unit, *entry.error);
        else
            succeeded_by_sink[units_[unit].sink()].push_back(unit);
    }
    for (const auto& [sink, units] : succeeded_by_sink) report_written(flush, sink, units);
    for (const auto& [unit, error] : errors)
        if (flush.reports.contains(unit)) units_[unit].sink()->OnUnitError(unit, error);
    waiters_.notify();
}

// The sink may be gone, if all its units are.
void flush_manager::report_written(const flush_request& flush, IFileIoSystemEvents* sink,
                                   std::span<const unit_id> units) {
    std::list<range_queue> copies; // they outlive a unit that the sink closes
    std::vector<io_unit_ranges> entries;
    for (const unit_id unit : units)
        if (const auto found = flush.reports.find(unit); found != flush.reports.end()) {
            const range_queue& written = copies.emplace_back(found->second.written);
            debug_assert(units_[unit].valid_ranges().contains(written));
            entries.push_back({unit, plugin_support::range_queue_to_array(written)});
        }
    if (!entries.empty()) sink->OnFlushed(static_cast<std::uint32_t>(entries.size()), entries.data());
}

} // namespace brundle
