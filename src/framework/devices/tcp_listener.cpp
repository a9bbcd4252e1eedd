#include "framework/devices/tcp_listener.h"

#include "framework/devices/tcp_socket.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/machine/address_text.h"

namespace framework {
namespace {

constexpr int backlog = 5;

} // namespace

void* CAsynTcpListener::find_other_interface(const guid& id) {
    return id == IAsynTcpListener::iid ? static_cast<IAsynTcpListener*>(this) : nullptr;
}

HRESULT CAsynTcpListener::Open2(std::uint32_t address, std::uint16_t port, IAsynIoOperation* operation) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (socket_) return E_UNEXPECTED;
    complete_operation(operation, listen({address, port}) ? platform::no_error : platform::last_error());
    return S_OK;
}

bool CAsynTcpListener::listen(platform::endpoint local) {
    platform::unique_handle socket = platform::create_tcp_socket();
    if (!socket || !platform::bind(socket.get(), local) || !platform::listen(socket.get(), backlog))
        return false;
    socket_ = std::move(socket);
    return true;
}

HRESULT CAsynTcpListener::GetLocalAddress(IStringSetter* address, std::uint16_t* port) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    const auto local = platform::local_endpoint(socket_.get());
    if (!local) return E_FAIL;
    plugin_support::return_string(plugin_support::ip_to_string(local->address), address);
    *port = local->port;
    return S_OK;
}

HRESULT CAsynTcpListener::Accept(IAsynIoOperation* operation) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!socket_) return E_UNEXPECTED;
    CAsynIoOperation* const started = CAsynIoOperation::from(operation);
    if (!started || started->is_busy()) return E_INVALIDARG;
    started->push_layer(this, {});
    start_request(*started, [&](asyn_io_operation& record) { return accept(record); });
    return S_OK;
}

bool CAsynTcpListener::accept(asyn_io_operation& record) {
    if (engine_.io_manager.uses_port()) {
        if (!engine_.io_manager.queue().accept(socket_.get(), record)) return false;
        record.begin(request_type::accept, socket_.get());
    } else {
        record.begin(request_type::accept, socket_.get());
        accepts_->add_request(record, socket_.get());
    }
    return true;
}

void CAsynTcpListener::OnLayerComplete(CAsynIoOperation& operation, const layer_record&) {
    asyn_io_operation& record = operation.record();
    com_ptr<CAsynTcpSocket> connection;
    if (record.result_error() == 0)
        connection = platform::make_object<CAsynTcpSocket>(engine_, std::move(record.accepted));
    operation.SetOpObject(static_cast<IAsynTcpSocket*>(connection.get()));
    operation.deliver();
}

HRESULT CAsynTcpListener::Close() {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!socket_) return E_UNEXPECTED;
    close();
    return S_OK;
}

void CAsynTcpListener::close() {
    accepts_->cancel(socket_.get());
    socket_.reset();
}

} // namespace framework
