/*
 * Connects the disk cache's transfer to the listeners of a download's data. The transfer moves the
 * bytes, while readable_ records which of them can be read, and both must change together. Results
 * from the transfer come back through the private callbacks and go on to each listener.
 */
#include "download/tasks/data_file/read_buffer.h"

#include "plugin_support/com/string_setter.h"

namespace ferrant {

using plugin_support::range_queue_to_array;

void read_buffer::open_unit(std::string path, std::uint64_t size, const range_queue& on_disk,
                            unit_access access) {
    path_ = std::move(path);
    if (transfer_.is_open()) {
        // An open unit may hold bytes that are not on the disk yet, so the ranges are joined, not
        // replaced. With 0-100 readable and 0-60 on the disk, 0-100 stays readable.
        readable_.unite(on_disk);
        transfer_.change(path_, on_disk, access);
    } else {
        readable_ = on_disk;
        transfer_.open(size, path_, on_disk, access);
    }
}

void read_buffer::refresh_ranges(const range_queue& added) {
    readable_.add_ranges(added.ranges());
    raise_changed(added);
}

void read_buffer::drop_ranges(const range_queue& ranges) {
    transfer_.discard(ranges);
    readable_.remove_ranges(ranges.ranges());
    // By now the ranges are gone from the transfer and from readable_, so a listener that asks
    // again gets the new state.
    raise_results(IDataInputEvents::discarded, ranges);
    raise_changed(range());
}

HRESULT read_buffer::IsReady(std::uint32_t* ready) {
    *ready = 1;
    return S_OK;
}

HRESULT read_buffer::GetRanges(IRangesSetter* setter) {
    const tagRANGE_ARRAY ranges = range_queue_to_array(readable_);
    return setter->SetRanges(ranges.count, ranges.items);
}

HRESULT read_buffer::GetFileSize(std::uint64_t* size) {
    *size = transfer_.size();
    return S_OK;
}

// Returns S_OK whatever the transfer delivered, so the caller must go by the byte count.
HRESULT read_buffer::Read(std::uint64_t position, void* buffer, std::uint32_t length, std::int32_t speed,
                          std::uint32_t* bytes) {
    *bytes = transfer_.read(buffer, {position, length}, speed);
    return S_OK;
}

HRESULT read_buffer::PreRead(std::uint64_t position, std::uint64_t length) {
    transfer_.read_ahead({position, length});
    return S_OK;
}

HRESULT read_buffer::GetPath(IStringSetter* path) {
    return plugin_support::return_string(path_, path);
}

void read_buffer::on_data_readable(const range_queue& ranges) {
    raise_results(IDataInputEvents::readable, ranges);
}

void read_buffer::on_read_failed(const range_queue& ranges, std::uint32_t error) {
    raise_results(static_cast<std::int32_t>(error), ranges);
}

void read_buffer::on_unit_error(std::uint32_t error) {
    // An error of the unit concerns no single range, so it is reported for the whole file.
    raise(&IDataInputEvents::OnRangeResult, static_cast<std::int32_t>(error), 0, transfer_.size());
}

void read_buffer::raise_results(std::int32_t code, const range_queue& ranges) {
    for (const range& r : ranges.ranges()) raise(&IDataInputEvents::OnRangeResult, code, r.pos(), r.length());
}

void read_buffer::raise_changed(const range_queue& changed) {
    for (const com_ptr<IDataInputEvents>& sink : sinks())
        sink->OnRangesChanged(range_queue_to_array(readable_), range_queue_to_array(changed));
}

} // namespace ferrant
