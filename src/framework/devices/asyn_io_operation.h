#pragma once

#include "framework/frame/asyn_io_manager.h"

#include <memory>
#include <vector>

struct IAsynIoOperation;

namespace framework {

class asyn_io_operation;

// The kind of request that a record carries.
enum class request_type : std::int32_t {
    none = 0,
    connect = 1,
    receive = 2,
    send = 3,
    accept = 4,
    create_file = 101,
    read_file = 102,
    write_file = 103,
    flush_file = 104,
    resize_file = 105,
    read_pages = 106,
    write_pages = 107,
    look_up_name = 201,
};

// Receives an operation's completion.
class asyn_io_handler_base {
public:
    virtual void on_io_complete(asyn_io_operation& operation) = 0; // on the frame thread

    // Is called instead if the loop ended before the completion could be delivered.
    virtual void on_io_abandoned(asyn_io_operation&) {}

    // Returns the COM operation if the request is a client's, and null otherwise.
    virtual IAsynIoOperation* client_operation() { return nullptr; }

protected:
    ~asyn_io_handler_base() = default;
};

// The record of one request at a time, with its buffer and its result. It must not be destroyed while it is
// pending: a handler that no longer wants it detaches it, and it deletes itself on completion.
class asyn_io_operation final : public completion, private timeout_handler {
public:
    asyn_io_operation(asyn_io_manager& manager, asyn_io_handler_base& handler)
        : manager_(manager), handler_(&handler) {}
    ~asyn_io_operation() override;

    // Marks the record as pending. Devices call it on the frame thread, right before or after starting a
    // request; undo_begin undoes it if the start failed.
    void begin(request_type type, platform::handle device);
    void undo_begin() { pending_ = false; }
    bool is_pending() const { return pending_; }
    request_type type() const { return type_; }
    platform::handle device() const { return device_; }

    // Cancels all requests of the device if this one has not completed in time.
    void set_deadline(std::uint32_t milliseconds) { manager_.timers().set_timer(*this, milliseconds); }

    // Sets a result that holds until the next request begins. The error is 0, a system error code, or -1 for
    // a failure that the framework detected itself.
    void set_result(std::int32_t error, std::uint32_t bytes);
    std::int32_t result_error() const;

    // Queues the record for completion with the result that was set. Callable from any thread.
    void post();

    asyn_io_handler_base* handler() const { return handler_; }
    void detach();

    // Sets the buffer size. The contents survive unless the capacity has to grow. Returns false, leaving no
    // buffer, if memory is exhausted.
    bool resize_buffer(std::uint32_t size);
    void free_buffer();
    char* buffer() const { return buffer_.get(); }
    std::uint32_t buffer_size() const { return buffer_size_; }

    std::uint64_t position = 0;  // in a file
    std::vector<void*> segments; // the pages of a scatter or gather request

private:
    void complete() override;
    void abandon() override;
    void on_timeout() override { manager_.queue().cancel(device_); }

    asyn_io_manager& manager_;
    asyn_io_handler_base* handler_; // null once it is detached
    request_type type_ = request_type::none;
    platform::handle device_{};
    std::atomic<bool> pending_{false}; // PostCompletion reads it on any thread
    bool result_was_set_ = false;
    std::unique_ptr<char[]> buffer_;
    std::uint32_t buffer_capacity_ = 0;
    std::uint32_t buffer_size_ = 0;
};

} // namespace framework
