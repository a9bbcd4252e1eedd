#pragma once

#include "download/tasks/content_ids/block_reader.h"
#include "interfaces/cache/file_io_system_events.h"
#include "plugin_support/com/unknown_base.h"
#include "plugin_support/host_access/file_io_system.h"

#include <optional>

namespace ferrant {

// Receives the results of a transfer's writes.
class file_io_write_complete_callback {
public:
    // Reports ranges that are on the disk now. There may be none, or some that were reported before.
    virtual void on_written(const range_queue& ranges) = 0;
    virtual void on_write_failed(std::uint32_t error) = 0;

protected:
    ~file_io_write_complete_callback() = default;
};

enum class unit_access {
    read_write, // keeps the file open
    read_only,  // opens the file for each transfer, so that its user may move or delete it
};

// A download's unit of the disk cache: the one way to its data file while it runs. It passes the cache's
// events for this unit on to the callbacks. Without an open unit nothing is valid and nothing is stored.
class data_io_transfer final
    : public plugin_support::counted<plugin_support::CUnknownMultiThread, IFileIoSystemEvents>,
      public block_reader {
public:
    // The transfer is a member of `owner`, which it references while `reader` is called.
    data_io_transfer(IUnknown& owner, file_io_read_complete_callback& reader)
        : counted("data_io_transfer"), owner_(owner), reader_(reader) {}
    ~data_io_transfer() override { close(); }

    // Sets the callbacks beside the owner's. Either may be null.
    void set_callbacks(file_io_write_complete_callback* writer,
                       file_io_read_complete_callback* second_reader);

    // Opens a new unit that keeps its data in memory until it gets a file.
    void open(std::uint64_t size);
    // Opens a new unit over a file that holds the ranges `on_disk`.
    void open(std::uint64_t size, std::string_view path, const range_queue& on_disk, unit_access access);
    // Gives the open unit another file, which holds the ranges `on_disk`.
    void change(std::string_view path, const range_queue& on_disk, unit_access access);
    // Closes the file and keeps the cached data, so that the file can be renamed or resized.
    void reset();
    // Closes the unit and drops what was not written.
    void close();
    bool is_open() const { return unit_.has_value(); }

    std::uint64_t size() const { return size_; } // 0 when unknown or closed
    void set_size(std::uint64_t size);

    // Copies the bytes into the cache. Returns false if they could not be stored.
    [[nodiscard]] bool write(const void* data, range r);
    // Starts writing all cached data. on_written may be called before this returns.
    void flush();
    void discard(const range_queue& ranges);

    // Both return the number of bytes copied from the start of the range, 0 when a callback will follow, or
    // not_valid.
    std::uint32_t read(void* buffer, range r, std::int32_t speed);
    std::uint32_t read_now(void* buffer, range r) override;
    void read_ahead(range r);

    HRESULT OnFlushed(std::uint32_t count, const io_unit_ranges* entries) override;
    HRESULT OnReadCompleted(std::uint32_t count, const io_unit_ranges* entries) override;
    HRESULT OnReadFailed(std::uint32_t count, const io_unit_ranges* entries, std::uint32_t error) override;
    HRESULT OnUnitError(std::uint32_t unit, std::uint32_t error) override;

private:
    void take_unit(std::uint32_t unit, std::uint64_t size);
    range_queue own_ranges(std::uint32_t count, const io_unit_ranges* entries) const;

    const plugin_support::file_io_system cache_ = plugin_support::module_file_io_system;
    IUnknown& owner_;
    file_io_read_complete_callback& reader_;
    file_io_read_complete_callback* second_reader_ = nullptr;
    file_io_write_complete_callback* writer_ = nullptr;
    std::optional<std::uint32_t> unit_;
    std::uint64_t size_ = 0;
};

} // namespace ferrant
