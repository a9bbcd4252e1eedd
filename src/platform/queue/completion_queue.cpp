#include "platform/queue/completion_queue.h"

#include "platform/assertion.h"
#include "platform/error.h"
#include "platform/files/internal/file_object.h"
#include "platform/internal/errno_table.h"
#include "platform/net/internal/socket_object.h"
#include "platform/queue/internal/queue_core.h"

#include <limits>
#include <sys/resource.h>

namespace platform {
namespace {

// Raises the soft limit on descriptors, which many sockets soon reach and which only protects select().
bool raise_descriptor_limit() {
    rlimit limit;
    if (::getrlimit(RLIMIT_NOFILE, &limit) != 0) return false;
    limit.rlim_cur = limit.rlim_max;
    return ::setrlimit(RLIMIT_NOFILE, &limit) == 0; // on failure the old limit stays
}

} // namespace

completion_queue::completion_queue() : core_(std::make_shared<queue_core>()) {
    // Not when this library is loaded: the file manager loads it too, and must keep its limit.
    [[maybe_unused]] static const bool raised = raise_descriptor_limit();
}

completion_queue::~completion_queue() {
    core_->end();
}

io_request* completion_queue::take(std::uint32_t milliseconds) {
    io_request* const taken = core_->take(milliseconds);
    if (taken) taken->in_flight_ = false;
    return taken;
}

void completion_queue::post(io_request& packet) {
    begin(packet);
    core_->finish(packet);
}

bool completion_queue::is_last(const io_request& packet) const {
    return core_->is_last(packet);
}

bool completion_queue::receive(handle socket, io_request& request, void* data, std::uint32_t size) {
    return start(socket, request, io_request::kind::receive, data, size);
}

bool completion_queue::send(handle socket, io_request& request, const void* data, std::uint32_t size) {
    return start(socket, request, io_request::kind::send, const_cast<void*>(data), size);
}

bool completion_queue::accept(handle listener, io_request& request) {
    request.accepted = {};
    return start(listener, request, io_request::kind::accept, nullptr, 0);
}

bool completion_queue::receive_from(handle socket, io_request& request, void* data, std::uint32_t size) {
    return start(socket, request, io_request::kind::receive_from, data, size);
}

bool completion_queue::send_to(handle socket, io_request& request, const void* data, std::uint32_t size) {
    return start(socket, request, io_request::kind::send_to, const_cast<void*>(data), size);
}

bool completion_queue::read(handle file, io_request& request, std::uint64_t position, void* data,
                            std::uint32_t size) {
    request.data_ = data;
    return start(file, request, io_request::kind::read, position, {{&request.data_, 1}, size});
}

bool completion_queue::read(handle file, io_request& request, std::uint64_t position,
                            const page_list& memory) {
    return start(file, request, io_request::kind::read, position, memory);
}

bool completion_queue::write(handle file, io_request& request, std::uint64_t position, const void* data,
                             std::uint32_t size) {
    request.data_ = const_cast<void*>(data);
    return start(file, request, io_request::kind::write, position, {{&request.data_, 1}, size});
}

bool completion_queue::write(handle file, io_request& request, std::uint64_t position,
                             const page_list& memory) {
    return start(file, request, io_request::kind::write, position, memory);
}

bool completion_queue::cancel(handle device) {
    const auto found = find_object(device);
    if (!found) return report(invalid_handle);
    if (auto* const socket = as<socket_object>(*found))
        socket->cancel();
    else if (auto* const file = as<file_object>(*found))
        core_->files().cancel(*file);
    else
        return report(invalid_handle);
    return true;
}

void completion_queue::wait_for_file_transfers() {
    core_->files().wait_until_idle();
}

// Marks the request as in flight. Reusing one that is still in a list would corrupt the list.
void completion_queue::begin(io_request& request) {
    if (request.in_flight_) fail("a request was used again before it had come back");
    request.in_flight_ = true;
}

bool completion_queue::start(handle socket, io_request& request, io_request::kind kind, void* data,
                             std::uint32_t size) {
    begin(request);
    request.kind_ = kind;
    request.data_ = data;
    request.size_ = size;
    request.error = 0;
    request.bytes = 0;
    const auto found = find<socket_object>(socket);
    if (found && found->start(core_, request)) return true;
    request.in_flight_ = false;
    return false;
}

bool completion_queue::start(handle file, io_request& request, io_request::kind kind, std::uint64_t position,
                             const page_list& memory) {
    auto found = find<file_object>(file);
    if (!found) return false;
    if (memory.size() > std::numeric_limits<decltype(request.bytes)>::max()) return report(invalid_parameter);
    begin(request);
    request.kind_ = kind;
    request.pages_ = memory.pages.data();
    request.page_count_ = memory.pages.size();
    request.size_ = memory.page_size;
    request.position_ = position;
    request.error = 0;
    request.bytes = 0;
    request.file_ = std::move(found);
    core_->files().start(request);
    return true;
}

} // namespace platform
