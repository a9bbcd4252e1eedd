#pragma once

#include "download/tasks/data_file/data_io_transfer.h"
#include "interfaces/cache/data_input.h"
#include "interfaces/cache/data_input_events.h"
#include "plugin_support/com/events_raiser.h"

namespace ferrant {

// Reads a download's bytes back through the disk cache, and notifies its listeners when ranges become
// readable, fail or are discarded. It owns the transfer that the data file handler writes through, and may
// outlive the download as the way to the finished file.
//
// While the unit is open, the readable ranges are its valid ranges: every byte that was stored and not
// dropped, whether it is on the disk yet or not.
class read_buffer final : public plugin_support::counted<plugin_support::CUnknownMultiThread, IDataInput>,
                          private plugin_support::CEventsRaiser<IDataInputEvents>,
                          private file_io_read_complete_callback {
public:
    read_buffer() : counted("read_buffer") {}

    data_io_transfer& transfer() { return transfer_; }
    const range_queue& readable_ranges() const { return readable_; }

    // Puts the unit over the file at `path`, which holds the ranges `on_disk`. An open unit keeps its data
    // and its size.
    void open_unit(std::string path, std::uint64_t size, const range_queue& on_disk,
                   unit_access access = unit_access::read_write);
    // Adds ranges that were written through the transfer, and notifies the listeners.
    void refresh_ranges(const range_queue& added);
    // Discards ranges from the unit, and notifies the listeners.
    void drop_ranges(const range_queue& ranges);
    // Removes the callbacks of the data file handler. The buffer only serves reads from then on.
    void detach() { transfer_.set_callbacks(nullptr, nullptr); }
    void close() { transfer_.close(); }

    HRESULT Advise(IDataInputEvents* sink) override { return CEventsRaiser::Advise(sink); }
    HRESULT Unadvise(IDataInputEvents* sink) override { return CEventsRaiser::Unadvise(sink); }
    HRESULT IsReady(std::uint32_t* ready) override;
    HRESULT GetRanges(IRangesSetter* setter) override;
    HRESULT GetFileSize(std::uint64_t* size) override;
    HRESULT Read(std::uint64_t position, void* buffer, std::uint32_t length, std::int32_t speed,
                 std::uint32_t* bytes) override;
    HRESULT PreRead(std::uint64_t position, std::uint64_t length) override;
    HRESULT GetPath(IStringSetter* path) override;

private:
    void on_data_readable(const range_queue& ranges) override;
    void on_read_failed(const range_queue& ranges, std::uint32_t error) override;
    void on_unit_error(std::uint32_t error) override;

    void raise_results(std::int32_t code, const range_queue& ranges);
    void raise_changed(const range_queue& changed);

    range_queue readable_;
    std::string path_;
    data_io_transfer transfer_{*this, *this};
};

} // namespace ferrant
