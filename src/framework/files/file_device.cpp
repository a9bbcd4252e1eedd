#include "framework/files/file_device.h"

#include "mempool/mempool.h"
#include "platform/assertion.h"

#include <limits>

namespace framework {

bool asyn_file_device::open(std::string_view path, platform::open_options how) {
    // The helper's transfers use the system's cache, but a completed write must still be on the disk.
    if (!engine_.io_manager.uses_port() && how.flags & platform::flag_unbuffered)
        how.flags = (how.flags & ~platform::flag_unbuffered) | platform::flag_write_through;
    file_ = platform::open_file(path, how);
    return static_cast<bool>(file_);
}

bool asyn_file_device::read(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) {
    return start_transfer(request_type::read_file,
                          {.record = &record, .buffer = {record.buffer() + offset, length}});
}

bool asyn_file_device::write(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) {
    return start_transfer(request_type::write_file,
                          {.record = &record, .buffer = {record.buffer() + offset, length}});
}

bool asyn_file_device::read_scatter(asyn_io_operation& record, std::span<void* const> slips) {
    return start_transfer(request_type::read_pages, {.record = &record, .slips = slips});
}

bool asyn_file_device::write_gather(asyn_io_operation& record, std::span<void* const> slips) {
    return start_transfer(request_type::write_pages, {.record = &record, .slips = slips});
}

bool asyn_file_device::flush(asyn_io_operation& record) {
    return engine_.file_helper.queue_request(request_type::flush_file, file_.get(), {.record = &record});
}

std::optional<std::uint64_t> asyn_file_device::length() const {
    const std::optional<platform::file_info> info = platform::get_file_info(file_.get());
    return info ? std::optional(info->size) : std::nullopt;
}

bool asyn_file_device::start_transfer(request_type type, file_request request) {
    if (request.slips.size() * slip_size() > std::numeric_limits<decltype(request.record->bytes)>::max()) {
        platform::set_last_error(platform::invalid_parameter);
        return false;
    }
    if (!engine_.io_manager.uses_port())
        return engine_.file_helper.queue_request(type, file_.get(), std::move(request));
    if (!start_on_port(type, request)) return false;
    request.record->begin(type, file_.get());
    return true;
}

bool asyn_file_device::start_on_port(request_type type, const file_request& request) {
    platform::completion_queue& port = engine_.io_manager.queue();
    asyn_io_operation& record = *request.record;
    char* const data = request.buffer.data();
    const auto length = static_cast<std::uint32_t>(request.buffer.size());
    const platform::page_list pages{request.slips, slip_size()};
    switch (type) {
    case request_type::read_file: return port.read(file_.get(), record, record.position, data, length);
    case request_type::write_file: return port.write(file_.get(), record, record.position, data, length);
    case request_type::read_pages: return port.read(file_.get(), record, record.position, pages);
    case request_type::write_pages: return port.write(file_.get(), record, record.position, pages);
    default: platform::fail("the request is not a file transfer");
    }
}

} // namespace framework
