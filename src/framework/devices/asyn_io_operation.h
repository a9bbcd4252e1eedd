#pragma once

#include "framework/frame/asyn_io_manager.h"

#include <memory>
#include <vector>

struct IAsynIoOperation;

namespace framework {

class asyn_io_operation;

// What a request is for.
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

// Whoever requests are made for.
class asyn_io_handler_base {
public:
    virtual void on_io_complete(asyn_io_operation& operation) = 0; // on the frame thread

    // The loop ended before the request could be delivered.
    virtual void on_io_abandoned(asyn_io_operation&) {}

    // The operation as a client knows it, when the request is a client's own.
    virtual IAsynIoOperation* client_operation() { return nullptr; }

protected:
    ~asyn_io_handler_base() = default;
};

// The record that carries one request at a time, with its buffer and its outcome. It stays where it is while
// it is pending: a handler that does not want it any more detaches it, and it deletes itself when it returns.
class asyn_io_operation final : public completion, private timeout_handler {
public:
    asyn_io_operation(asyn_io_manager& manager, asyn_io_handler_base& handler)
        : manager_(manager), handler_(&handler) {}
    ~asyn_io_operation() override;

    // Devices mark the record on the frame thread, right before or after they start a request on it, and take
    // that back when nothing came of it.
    void begin(request_type type, platform::handle device);
    void not_begun() { pending_ = false; }
    bool is_pending() const { return pending_; }
    request_type type() const { return type_; }
    platform::handle device() const { return device_; }

    // If the request has not returned by then, the device's requests are cancelled.
    void set_deadline(std::uint32_t milliseconds) { manager_.timers().set_timer(*this, milliseconds); }

    // An outcome that was set holds until the next request begins. The error is 0, one of the system, or -1
    // for a failure that the system did not tell.
    void set_result(std::int32_t error, std::uint32_t bytes);
    std::int32_t result_error() const;

    // Returns the record to its handler without a request, with the outcome that was set. From any thread.
    void post();

    asyn_io_handler_base* handler() const { return handler_; }
    void detach();

    // The buffer only ever grows, and keeps what is in it unless it grows.
    bool resize_buffer(std::uint32_t size); // false, and no buffer is left, when memory is short
    void free_buffer();
    char* buffer() const { return buffer_.get(); }
    std::uint32_t buffer_size() const { return buffer_size_; }

    std::uint64_t position = 0;  // in a file
    std::vector<void*> segments; // pages of memory for a file

private:
    void complete() override;
    void abandon() override;
    void on_timeout() override { manager_.queue().cancel(device_); }

    asyn_io_manager& manager_;
    asyn_io_handler_base* handler_; // null once it is detached
    request_type type_ = request_type::none;
    platform::handle device_{};
    std::atomic<bool> pending_{false}; // whoever wants to post it asks on any thread
    bool result_was_set_ = false;
    std::unique_ptr<char[]> buffer_;
    std::uint32_t buffer_capacity_ = 0;
    std::uint32_t buffer_size_ = 0;
};

} // namespace framework
