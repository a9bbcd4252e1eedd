// Asynchronous socket and file requests, and the queue that delivers their completions.
#pragma once

#include "platform/net/socket.h"

#include <memory>

namespace platform {

class file_object;
class queue_core;
struct page_list;

// One I/O request, or a packet that is only posted. Derive from it to attach more data. It and its buffer
// must stay in place from its start until take() returns it. Its result stays valid until it is reused, even
// after its device is closed.
class io_request {
public:
    io_request() = default;
    io_request(const io_request&) = delete;
    io_request& operator=(const io_request&) = delete;

    std::uint32_t error = 0;  // 0 on success
    std::uint32_t bytes = 0;  // bytes transferred, even if an error followed
    endpoint peer;            // the source or destination of a datagram
    accepted_socket accepted; // closed with the request unless it is moved out

private:
    friend class completion_queue;
    friend class file_transfers;
    friend class finished_requests;
    friend class request_list;
    friend class socket_object;
    friend class socket_transfers;

    enum class kind : std::uint8_t { receive, receive_from, accept, send, send_to, read, write };

    io_request* next_ = nullptr; // intrusive link; a request is in one list at a time
    kind kind_{};
    bool in_flight_ = false;
    void* data_ = nullptr;
    std::size_t size_ = 0;
    void* const* pages_ = nullptr; // a file request's buffer, in pages of size_ bytes
    std::size_t page_count_ = 0;
    std::uint64_t position_ = 0;
    std::shared_ptr<file_object> file_;
};

// A FIFO queue of completed requests and posted packets. Any thread may start, cancel and post requests and
// close devices; one thread calls take().
//
// A method that starts a request returns false if it cannot: last_error() has the reason, and no completion
// is queued. Every started request completes exactly once. Closing a device completes its requests with
// operation_aborted; once the close has returned, nothing writes to their buffers. A device can be used with
// only one queue.
class completion_queue {
public:
    completion_queue();
    // Waits for running file transfers. Requests that were not taken are left untouched and never delivered.
    ~completion_queue();
    completion_queue(const completion_queue&) = delete;
    completion_queue& operator=(const completion_queue&) = delete;

    // Returns the next completed request, or null on timeout; see also `infinite` in wait.h.
    io_request* take(std::uint32_t milliseconds);

    // Queues the packet as a completion, with the result that it already carries.
    void post(io_request& packet);

    // Returns true if the packet is queued and is the last in the queue. More data for its receiver can then
    // be added to it without overtaking anything.
    bool is_last(const io_request& packet) const;

    // Each starts a TCP request; those of one direction are served in the order of their starts. A receive
    // completes with the data available, or with 0 bytes at the end of the stream; a send completes when all
    // its bytes are accepted.
    bool receive(handle socket, io_request& request, void* data, std::uint32_t size);
    bool send(handle socket, io_request& request, const void* data, std::uint32_t size);
    bool accept(handle listener, io_request& request);

    // Each starts a datagram transfer from or to request.peer. A datagram longer than the buffer completes
    // with socket_message_too_long.
    bool receive_from(handle socket, io_request& request, void* data, std::uint32_t size);
    bool send_to(handle socket, io_request& request, const void* data, std::uint32_t size);

    // Each starts a file transfer. A read is short if it reaches the end of the file, and completes with
    // end_of_file if it starts there or beyond; a write completes when everything is written. The page array
    // must stay in place until the request completes.
    bool read(handle file, io_request& request, std::uint64_t position, void* data, std::uint32_t size);
    bool read(handle file, io_request& request, std::uint64_t position, const page_list& memory);
    bool write(handle file, io_request& request, std::uint64_t position, const void* data,
               std::uint32_t size);
    bool write(handle file, io_request& request, std::uint64_t position, const page_list& memory);

    // Completes all requests of the device with operation_aborted, except a file transfer already running.
    bool cancel(handle device);

    // Waits until every file transfer that was started has ended and can be taken.
    void wait_for_file_transfers();

private:
    static void begin(io_request& request);
    bool start(handle socket, io_request& request, io_request::kind kind, void* data, std::uint32_t size);
    bool start(handle file, io_request& request, io_request::kind kind, std::uint64_t position,
               const page_list& memory);

    std::shared_ptr<queue_core> core_;
};

} // namespace platform
