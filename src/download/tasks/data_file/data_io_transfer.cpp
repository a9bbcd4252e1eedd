/*
 * Ties one unit of the shared disk cache to the callbacks of a download. Calls go down to the
 * cache with the number in unit_, and completions come back through the On... methods, which use
 * that number to pick out their own entries. An empty unit_ therefore turns calls into no-ops or
 * failures and makes late events match nothing.
 */
#include "download/tasks/data_file/data_io_transfer.h"

#include "plugin_support/base/assertion.h"

#include <span>

namespace ferrant {

using platform::catch_bad_alloc;
using plugin_support::file_io_system;
using plugin_support::range_queue_to_array;
using plugin_support::STRING_EX;

// read and read_now hand the cache's result on untranslated, so its failure value must equal the
// one that callers of block_reader test for.
static_assert(block_reader::not_valid == IFileIoSystem::not_valid);

void data_io_transfer::set_callbacks(file_io_write_complete_callback* writer,
                                     file_io_read_complete_callback* second_reader) {
    writer_ = writer;
    second_reader_ = second_reader;
}

void data_io_transfer::open(std::uint64_t size) {
    // Closing first means that a failed open leaves no unit and size 0, not the previous unit.
    close();
    take_unit(cache_.start_operation_from(this, size), size);
}

void data_io_transfer::open(std::uint64_t size, std::string_view path, const range_queue& on_disk,
                            unit_access access) {
    close();
    const bool read_only = access == unit_access::read_only;
    take_unit(cache_.start_operation(this, size, path, on_disk, !read_only, read_only), size);
}

void data_io_transfer::take_unit(std::uint32_t unit, std::uint64_t size) {
    if (unit == file_io_system::none) return; // the first write reports it
    unit_ = unit;
    size_ = size;
}

void data_io_transfer::change(std::string_view path, const range_queue& on_disk, unit_access access) {
    // The unit number is used unchecked below. It stays the same across the change, so events for
    // the unit still match.
    vorhelm_assert(is_open());
    const bool read_only = access == unit_access::read_only;
    reset();
    cache_->SetUnitFile(*unit_, STRING_EX(path), range_queue_to_array(on_disk), !read_only, read_only);
}

void data_io_transfer::reset() {
    if (unit_) cache_->DetachUnitFile(*unit_);
}

void data_io_transfer::close() {
    size_ = 0;
    // unit_ is emptied before the call, so events that arrive during CloseUnit are no longer taken
    // for this transfer's. A second close does nothing.
    if (const auto unit = std::exchange(unit_, std::nullopt)) cache_->CloseUnit(*unit);
}

void data_io_transfer::set_size(std::uint64_t size) {
    if (!unit_) return;
    size_ = size;
    cache_->SetUnitSize(*unit_, size);
}

bool data_io_transfer::write(const void* data, range r) {
    return unit_ && succeeded(cache_->WriteData(*unit_, data, r.pos(), r.length()));
}

void data_io_transfer::flush() {
    if (unit_) cache_->FlushUnit(*unit_);
}

void data_io_transfer::discard(const range_queue& ranges) {
    if (unit_ && !ranges.ranges().empty()) cache_->DiscardRanges(*unit_, range_queue_to_array(ranges));
}

std::uint32_t data_io_transfer::read(void* buffer, range r, std::int32_t speed) {
    // This value is returned when there is no unit, or when the call leaves result untouched.
    std::uint64_t result = not_valid;
    if (unit_) cache_->ReadData(*unit_, buffer, r.pos(), r.length(), speed, &result);
    return static_cast<std::uint32_t>(result);
}

std::uint32_t data_io_transfer::read_now(void* buffer, range r) {
    std::uint64_t result = not_valid;
    if (unit_) cache_->ReadDataNow(*unit_, buffer, r.pos(), r.length(), &result);
    return static_cast<std::uint32_t>(result);
}

void data_io_transfer::read_ahead(range r) {
    if (unit_) cache_->PreRead(*unit_, r.pos(), r.length());
}

HRESULT data_io_transfer::OnFlushed(std::uint32_t count, const io_unit_ranges* entries) {
    return catch_bad_alloc([&] {
        if (writer_) writer_->on_written(own_ranges(count, entries));
    });
}

HRESULT data_io_transfer::OnReadCompleted(std::uint32_t count, const io_unit_ranges* entries) {
    // A callback may drop the last outside reference to the owner, which would destroy this member
    // too; the reference keeps both until the method is done.
    const com_ptr<IUnknown> alive(&owner_);
    return catch_bad_alloc([&] {
        // Computed once before the first callback, so the second reader gets the same ranges even
        // if the first closes or replaces the unit.
        const range_queue ranges = own_ranges(count, entries);
        reader_.on_data_readable(ranges);
        if (second_reader_) second_reader_->on_data_readable(ranges);
    });
}

HRESULT data_io_transfer::OnReadFailed(std::uint32_t count, const io_unit_ranges* entries,
                                       std::uint32_t error) {
    const com_ptr<IUnknown> alive(&owner_);
    return catch_bad_alloc([&] {
        const range_queue ranges = own_ranges(count, entries);
        reader_.on_read_failed(ranges, error);
        if (second_reader_) second_reader_->on_read_failed(ranges, error);
    });
}

HRESULT data_io_transfer::OnUnitError(std::uint32_t unit, std::uint32_t error) {
    // An empty unit_ equals no number, so a late error for a closed unit ends here.
    if (unit != unit_) return S_OK;
    const com_ptr<IUnknown> alive(&owner_);
    return catch_bad_alloc([&] {
        if (writer_) writer_->on_write_failed(error);
        reader_.on_unit_error(error);
    });
}

range_queue data_io_transfer::own_ranges(std::uint32_t count, const io_unit_ranges* entries) const {
    range_queue own;
    for (const io_unit_ranges& entry : std::span(entries, count)) {
        // With unit_ at 3, entries for units 3, 5 and 3 yield the merged ranges of the first and
        // last. If none match, the callbacks still run, with an empty set.
        if (entry.unit != unit_) continue;
        for (const range& r : std::span(entry.ranges.items, entry.ranges.count)) own.add_range(r);
    }
    return own;
}

} // namespace ferrant
