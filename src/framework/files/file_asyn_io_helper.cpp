#include "framework/files/file_asyn_io_helper.h"

#include "mempool/mempool.h"
#include "platform/assertion.h"
#include "platform/error.h"
#include "platform/files/file.h"
#include "plugin_support/base/assertion.h"

#include <array>

namespace framework {
namespace {

// The bytes that a request moved, or nothing if it failed with last_error().
using moved_bytes = std::optional<std::size_t>;

moved_bytes moved_if(bool success, std::size_t bytes = 0) {
    return success ? moved_bytes(bytes) : std::nullopt;
}

// Growing a file reserves space that reads as zeros, so nothing needs to be written.
bool open_and_resize(const file_request& request, platform::file_disposition disposition) {
    using namespace platform;
    const unique_handle file = open_file(request.path, {access_read | access_write, share_read, disposition});
    return file && resize(file.get(), request.size);
}

// Fails with end_of_file unless the whole buffer can be filled.
moved_bytes read_all(platform::handle file, std::uint64_t position, std::span<char> buffer) {
    const moved_bytes count = platform::read_at(file, position, buffer.data(), buffer.size());
    if (!count || *count == buffer.size()) return count;
    platform::set_last_error(platform::end_of_file);
    return std::nullopt;
}

moved_bytes carry_out(const file_request& request) {
    const platform::handle file = request.record->device();
    const std::uint64_t position = request.record->position;
    const std::span<char> buffer = request.buffer;
    const platform::page_list pages{request.slips, slip_size()};
    switch (request.record->type()) {
    case request_type::create_file: return moved_if(open_and_resize(request, platform::create_always));
    case request_type::resize_file: return moved_if(open_and_resize(request, platform::open_existing));
    case request_type::flush_file: return moved_if(platform::flush(file));
    case request_type::read_file: return read_all(file, position, buffer);
    case request_type::write_file:
        return moved_if(platform::write_at(file, position, buffer.data(), buffer.size()), buffer.size());
    case request_type::read_pages: return platform::read_at(file, position, pages);
    case request_type::write_pages: return moved_if(platform::write_at(file, position, pages), pages.size());
    default: platform::fail("the file helper was given a request that is not for a file");
    }
}

void complete(asyn_io_operation& record, std::uint32_t error, std::size_t bytes = 0) {
    record.set_result(static_cast<std::int32_t>(error), static_cast<std::uint32_t>(bytes));
    record.post();
}

void execute_request(const file_request& request) {
    if (const moved_bytes bytes = carry_out(request))
        return complete(*request.record, platform::no_error, *bytes);
    // The handle was valid when the request was queued, so the file has been closed since.
    const std::uint32_t error = platform::last_error();
    complete(*request.record, error == platform::invalid_handle ? platform::operation_aborted : error);
}

} // namespace

bool file_asyn_io_helper::start() {
    request_event_ = platform::create_event(platform::reset::automatic);
    return request_event_ && thread::start();
}

void file_asyn_io_helper::stop() {
    while (const std::optional<file_request> request = take_next())
        complete(*request->record, platform::operation_aborted);
    stop_and_wait();
}

bool file_asyn_io_helper::queue_request(request_type type, platform::handle file, file_request request) {
    debug_assert(!is_finished()); // or the record would never come back
    asyn_io_operation& record = *request.record;
    record.begin(type, file);
    try {
        place(std::move(request));
    } catch (const std::bad_alloc&) {
        record.undo_begin();
        platform::set_last_error(platform::not_enough_memory);
        return false;
    }
    platform::set_event(request_event_.get());
    return true;
}

void file_asyn_io_helper::run() {
    const std::array events{stop_event(), request_event_.get()};
    while (true) {
        const platform::wait_result woken = platform::wait_any(events);
        if (woken.status == platform::wait_status::signalled && events[woken.index] == stop_event()) return;
        while (const std::optional<file_request> request = take_next()) execute_request(*request);
    }
}

void file_asyn_io_helper::place(file_request request) {
    const std::scoped_lock guard(lock_);
    switch (request.record->type()) {
    case request_type::create_file:
    case request_type::resize_file: return requests_.place_create(std::move(request));
    case request_type::flush_file: return requests_.place_flush(std::move(request));
    default: return requests_.place_io(std::move(request));
    }
}

std::optional<file_request> file_asyn_io_helper::take_next() {
    const std::scoped_lock guard(lock_);
    return requests_.take_next();
}

} // namespace framework
