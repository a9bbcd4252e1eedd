#pragma once

#include "interfaces/frame/asyn_io_operation.h"
#include "interfaces/frame/asyn_io_operation_events.h"
#include "platform/com/com_object.h"

#include <memory>
#include <vector>

namespace plugin_support {

class asyn_io_handler;
class asyn_socket_device;

// The request type, by which a handler recognises what has completed.
enum class io_type : std::int32_t {
    none = 0,
    connect = 1, // also the TLS handshake
    receive = 2,
    send = 3,
    accept = 4,
    listen = 5,
    create_file = 101,
    read_file = 102,
    write_file = 103,
    flush_file = 104,
    resize_file = 105,
};

// An operation with its buffer, owned by one handler and used for one request at a time. If it is deleted
// while a request is pending, the handler is not notified of the completion.
class asyn_io_operation {
public:
    ~asyn_io_operation() { operation_->Detach(); }

    // Returns the framework's operation, with which devices start requests.
    IAsynIoOperation* get() const { return operation_.get(); }
    io_type type = io_type::none;

    // Returns the buffer, or null if there is none.
    char* buffer() const;

    struct result {
        std::int32_t error = 0; // 0 on success
        std::uint32_t bytes = 0;
    };
    // Returns the result of the request that has completed.
    result io_result() const;

    // Queues the completion without any I/O, with the result stored earlier.
    HRESULT post_complete();

    // Returns the connection of a completed accept, or a new socket if the accept failed.
    std::unique_ptr<asyn_socket_device> take_accepted_socket();

private:
    friend class asyn_io_handler;

    asyn_io_operation(asyn_io_handler& handler, com_ptr<IAsynIoOperation> operation)
        : handler_(handler), operation_(std::move(operation)) {}

    asyn_io_handler& handler_;
    com_ptr<IAsynIoOperation> operation_;
};

// The base class of objects that start I/O requests. It owns its operations. Frame thread only.
class asyn_io_handler {
public:
    asyn_io_handler(const asyn_io_handler&) = delete;
    asyn_io_handler& operator=(const asyn_io_handler&) = delete;

    // Creates an operation with a buffer. Returns null if the frame refuses or the buffer cannot be
    // allocated.
    asyn_io_operation* create_operation(std::uint32_t buffer_size);
    void delete_operation(asyn_io_operation* operation); // ignores another handler's operation
    void delete_all_operations() { operations_.clear(); }

protected:
    asyn_io_handler() = default;
    virtual ~asyn_io_handler() = default;

    virtual void on_io_complete(asyn_io_operation* operation) = 0;

private:
    // Maps a completed framework operation to its asyn_io_operation, through the operation's parameter.
    class CAsynIoOperationEvents final : public platform::com_object<IAsynIoOperationEvents> {
    public:
        HRESULT OnIoComplete(IAsynIoOperation* completed) override;
    };

    const com_ptr<CAsynIoOperationEvents> operation_sink_ = platform::make_object<CAsynIoOperationEvents>();
    std::vector<std::unique_ptr<asyn_io_operation>> operations_;
};

} // namespace plugin_support
