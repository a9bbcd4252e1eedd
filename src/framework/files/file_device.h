#pragma once

#include "framework/devices/asyn_io_device.h"
#include "platform/files/file.h"

namespace framework {

// Owns one file handle and starts its requests. Transfers go to the completion queue, or in port-less mode to
// the file helper; flushes always go to the helper. Closing or destroying the device waits for the transfers
// that are running, so afterwards no request touches its memory.
class asyn_file_device final : public asyn_io_device {
public:
    explicit asyn_file_device(singleton_instance& engine) : engine_(engine) {}

    // Opens the file. Returns false, with the reason in last_error(), if that fails.
    bool open(std::string_view path, platform::open_options how);
    void close() override { file_.reset(); }

    // Start a request at the record's position. They return false if it cannot be started.
    bool read(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) override;
    bool write(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) override;
    bool read_scatter(asyn_io_operation& record, std::span<void* const> slips);
    bool write_gather(asyn_io_operation& record, std::span<void* const> slips);
    bool flush(asyn_io_operation& record);

    // Returns the size of the file, or nothing if it cannot be queried.
    std::optional<std::uint64_t> length() const;
    // Grows or truncates the file while the caller waits. Returns false if that fails.
    bool set_length(std::uint64_t length) { return platform::resize(file_.get(), length); }

private:
    bool start_transfer(request_type type, file_request request);
    bool start_on_port(request_type type, const file_request& request);

    singleton_instance& engine_;
    platform::unique_handle file_;
};

} // namespace framework
