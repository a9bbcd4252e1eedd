#pragma once

#include "interfaces/asyn_io_operation.h"
#include "interfaces/asyn_io_operation_events.h"
#include "platform/com/com_object.h"

#include <memory>
#include <vector>

namespace plugin_support {

class asyn_io_handler;
class asyn_socket_device;

// The kind of a request, which tells its handler what has ended.
enum class io_type : std::int32_t {
    none = 0,
    connect = 1, // and the TLS handshake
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

// One request at a time of one handler, with its buffer. A request that is under way when the operation is
// deleted ends without a word.
class asyn_io_operation {
public:
    ~asyn_io_operation() { operation_->Detach(); }

    // For devices, which start the requests.
    IAsynIoOperation* get() const { return operation_.get(); }
    io_type type = io_type::none;

    // Ends without any I/O, with the result that was stored before.
    HRESULT post_complete();

    // The connection that an accept has brought. After an accept that failed, a new socket.
    std::unique_ptr<asyn_socket_device> take_accepted_socket();

private:
    friend class asyn_io_handler;

    asyn_io_operation(asyn_io_handler& handler, com_ptr<IAsynIoOperation> operation)
        : handler_(handler), operation_(std::move(operation)) {}

    asyn_io_handler& handler_;
    com_ptr<IAsynIoOperation> operation_;
};

// The base of objects that make requests. It owns its operations. Everything here belongs to the frame
// thread.
class asyn_io_handler {
public:
    asyn_io_handler(const asyn_io_handler&) = delete;
    asyn_io_handler& operator=(const asyn_io_handler&) = delete;

    // Null when the frame refuses, or has no memory for the buffer.
    asyn_io_operation* create_operation(std::uint32_t buffer_size);
    void delete_operation(asyn_io_operation* operation); // one that is not this handler's is left alone
    void delete_all_operations() { operations_.clear(); }

protected:
    asyn_io_handler() = default;
    virtual ~asyn_io_handler() = default;

    virtual void on_io_complete(asyn_io_operation* operation) = 0;

private:
    // Finds the operation that belongs to a framework operation by that one's parameter.
    class CAsynIoOperationEvents final : public platform::com_object<IAsynIoOperationEvents> {
    public:
        HRESULT OnIoComplete(IAsynIoOperation* completed) override;
    };

    const com_ptr<CAsynIoOperationEvents> operation_sink_ = platform::make_object<CAsynIoOperationEvents>();
    std::vector<std::unique_ptr<asyn_io_operation>> operations_;
};

} // namespace plugin_support
