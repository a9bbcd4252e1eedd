// Requests to sockets and files, and the queue that they come back through.
#pragma once

#include "platform/net/socket.h"

#include <memory>

namespace platform {

class file_object;
class queue_core;
struct page_list;

// One request, or a packet that is only posted. Whoever has more to keep with it derives from it. It stays
// where it is, with its memory, from its start until take() returns it. What it says about its outcome holds
// until it is used again, also after its device was closed.
class io_request {
public:
    io_request() = default;
    io_request(const io_request&) = delete;
    io_request& operator=(const io_request&) = delete;

    std::uint32_t error = 0;  // why it failed, or 0
    std::uint32_t bytes = 0;  // what was moved, also before an error
    endpoint peer;            // where a datagram came from or goes to
    accepted_socket accepted; // closed with the request unless somebody takes it out

private:
    friend class completion_queue;
    friend class file_transfers;
    friend class finished_requests;
    friend class request_list;
    friend class socket_object;
    friend class socket_transfers;

    enum class kind : std::uint8_t { receive, receive_from, accept, send, send_to, read, write };

    io_request* next_ = nullptr; // in the one list that it is in
    kind kind_{};
    bool in_flight_ = false;
    void* data_ = nullptr;
    std::size_t size_ = 0;
    void* const* pages_ = nullptr; // of a file: its memory, in pages of size_ bytes
    std::size_t page_count_ = 0;
    std::uint64_t position_ = 0;
    std::shared_ptr<file_object> file_;
};

// One first-in-first-out queue of finished requests and posted packets. Any thread may start, cancel and
// post, and close the devices; one thread takes.
//
// A start returns false when it cannot be made: last_error() says why, and the request does not come back.
// Every other request comes back exactly once, however it ended. Closing a device ends its requests with
// operation_aborted; once that has returned nothing writes to their memory. A device serves one queue.
class completion_queue {
public:
    completion_queue();
    // Ends file transfers that run. What has not been taken stays untouched and comes back no more.
    ~completion_queue();
    completion_queue(const completion_queue&) = delete;
    completion_queue& operator=(const completion_queue&) = delete;

    // The next request that has come back, or null when none came in time; see also `infinite` in wait.h.
    io_request* take(std::uint32_t milliseconds);

    // Sends the packet through the queue, with the outcome that it carries.
    void post(io_request& packet);

    // Whether the packet is under way and the last in the queue: more for its receiver may go with it then
    // without overtaking anything.
    bool is_last(const io_request& packet) const;

    // TCP. Several requests of one direction are served in the order of their starts. A receive ends with
    // what is there, and with 0 bytes when the peer has ended; a send ends when all is taken.
    bool receive(handle socket, io_request& request, void* data, std::uint32_t size);
    bool send(handle socket, io_request& request, const void* data, std::uint32_t size);
    bool accept(handle listener, io_request& request);

    // Datagrams, from and to the request's peer. One that is longer than the memory is
    // socket_message_too_long.
    bool receive_from(handle socket, io_request& request, void* data, std::uint32_t size);
    bool send_to(handle socket, io_request& request, const void* data, std::uint32_t size);

    // Files. A read ends with fewer bytes at the end of the file, and with end_of_file behind it; a write
    // ends when all is written. The array of pages stays where it is as long as the request.
    bool read(handle file, io_request& request, std::uint64_t position, void* data, std::uint32_t size);
    bool read(handle file, io_request& request, std::uint64_t position, const page_list& memory);
    bool write(handle file, io_request& request, std::uint64_t position, const void* data,
               std::uint32_t size);
    bool write(handle file, io_request& request, std::uint64_t position, const page_list& memory);

    // Ends every request of the device with operation_aborted, but for a file transfer that runs.
    bool cancel(handle device);

private:
    static void begin(io_request& request);
    bool start(handle socket, io_request& request, io_request::kind kind, void* data, std::uint32_t size);
    bool start(handle file, io_request& request, io_request::kind kind, std::uint64_t position,
               const page_list& memory);

    std::shared_ptr<queue_core> core_;
};

} // namespace platform
