#include "download/cache/rest_range_read_manager.h"

#include "plugin_support/ranges/list_setters.h"

namespace brundle {
namespace {

void notify_readable(const file_io_unit& unit, const range_queue& ranges) {
    const io_unit_ranges entry{unit.id(), plugin_support::range_queue_to_array(ranges)};
    unit.sink()->OnReadCompleted(1, &entry);
}

} // namespace

void rest_range_read_manager::read_new(file_io_unit& unit) {
    if (!unit.has_rest_ranges() || !unit.file().has_path()) return;
    std::vector<io_request> requests = make_read_requests(
        unit.id(), unit.take_new_rest_ranges(), std::bind_front(&rest_range_read_manager::on_read_end, this));
    for (const io_request& request : requests) progress_[unit.id()].pages_outstanding += request.pages.size();
    io_.submit(std::move(requests));
}

void rest_range_read_manager::read_new_and_failed(file_io_unit& unit) {
    const auto found = progress_.find(unit.id());
    if (found != progress_.end() && std::exchange(found->second.failed, false)) unit.renew_rest_ranges();
    read_new(unit);
}

void rest_range_read_manager::on_read_end(io_request& request, io_result result) {
    if (result.outcome == io_result::kind::cancelled) return;
    file_io_unit& unit = units_[request.unit];
    progress& state = progress_.at(unit.id());
    debug_assert(request.pages.size() <= state.pages_outstanding);
    state.pages_outstanding -= request.pages.size();
    if (result.outcome == io_result::kind::failed) {
        state.failed = true;
        // Without a file nothing is lost: the read is repeated when the unit gets one.
        if (unit.file().has_path()) unit.sink()->OnUnitError(unit.id(), result.error);
        return;
    }

    unit.load(request);
    state.done.add_range(unit.clip(request.bytes()));
    if (state.pages_outstanding == 0 && !unit.has_rest_ranges()) {
        range_queue readable;
        unit.valid_ranges().unite_to(state.done, readable);
        progress_.erase(unit.id());
        if (unit.is_complete()) unit.request_flush();
        notify_readable(unit, readable);
    } else if (strategy_.is_wanted(unit.id(), request.payload)) {
        notify_readable(unit, request.payload); // the waiting read will find nothing left to fetch
    }
}

} // namespace brundle
