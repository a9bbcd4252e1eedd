#include "framework/tls/tls_transport.h"

#include "interfaces/frame/asyn_io_operation_events.h"
#include "platform/com/com_object.h"
#include "plugin_support/base/assertion.h"

#include <algorithm>

namespace framework {
namespace {

// Sixteen full records: the cost of a request is then small beside that of the cipher.
constexpr std::uint32_t max_transfer = 256 * 1024;

} // namespace

// Operations hold their sink, so it is an object of its own that may outlive the transport.
class tls_transport::sink final : public platform::com_object<IAsynIoOperationEvents> {
public:
    explicit sink(tls_transport& owner) : owner_(&owner) {}

    void disconnect() {
        const std::scoped_lock guard(lock_);
        owner_ = nullptr;
    }

    HRESULT OnIoComplete(IAsynIoOperation* operation) override {
        const std::scoped_lock guard(lock_);
        if (owner_) owner_->complete(*operation);
        return S_OK;
    }

private:
    tls_transport* owner_;
};

tls_transport::tls_transport(IAsynFrame& frame, IAsynTcpSocket& socket, callback on_complete)
    : frame_(frame), socket_(socket), on_complete_(std::move(on_complete)),
      sink_(platform::make_object<sink>(*this)), sender_(create_operation()), receiver_(create_operation()) {
    if (failed(receiver_->NewOpBuffer(max_transfer))) throw std::bad_alloc();
}

tls_transport::~tls_transport() {
    stop();
}

void tls_transport::stop() {
    sink_->disconnect();
    // Releases the sink now, in case the loop has ended. On other threads the frame refuses, and the
    // operations release it when they return.
    frame_.DetachOperations(sink_.get());
}

com_ptr<IAsynIoOperation> tls_transport::create_operation() {
    com_ptr<IAsynIoOperation> made;
    if (failed(frame_.CreateAsynIoOperation(sink_.get(), made.out()))) throw std::bad_alloc();
    made->SetOpParam(0);
    return made;
}

HRESULT tls_transport::connect(std::string_view host, std::uint16_t port, std::int32_t priority) {
    const auto length = static_cast<std::uint32_t>(host.size());
    return started(request::connect, socket_.Connect(sender_.get(), length, host.data(), port, priority));
}

HRESULT tls_transport::send(tls_session& session) {
    if (!load_output(session)) return E_OUTOFMEMORY;
    return started(request::send, socket_.Write(sender_.get()));
}

void tls_transport::send_last(tls_session& session) {
    const bool sender_is_idle = pending_ == request::none || pending_ == request::receive;
    if (sender_is_idle && load_output(session)) socket_.Write(sender_.get());
}

HRESULT tls_transport::receive() {
    receiver_->SetOpBufferRange(0, max_transfer); // a speed limit below shrinks the window
    return started(request::receive, socket_.Read(receiver_.get()));
}

std::span<const char> tls_transport::received() const {
    char* data = nullptr;
    std::uint32_t bytes = 0;
    receiver_->GetOpBuffer(&data, nullptr);
    receiver_->GetIoResult(nullptr, &bytes);
    return {data, bytes};
}

// Moves output into the sender's window. Returns false if there is none, or no memory for it.
bool tls_transport::load_output(tls_session& session) {
    const auto size = static_cast<std::uint32_t>(std::min<std::size_t>(session.output_size(), max_transfer));
    if (failed(sender_->NewOpBuffer(size))) return false;
    char* data = nullptr;
    sender_->GetOpBuffer(&data, nullptr);
    sender_->SetOpBufferRange(0, size);
    session.take_output({data, size});
    return true;
}

HRESULT tls_transport::started(request kind, HRESULT result) {
    debug_assert(pending_ == request::none);
    if (succeeded(result)) pending_ = kind;
    return result;
}

void tls_transport::complete(IAsynIoOperation& operation) {
    std::int32_t error = 0;
    std::uint32_t bytes = 0;
    operation.GetIoResult(&error, &bytes);
    if (pending_ == request::send && error == 0 && bytes != 0) {
        std::uint32_t offset = 0;
        std::uint32_t length = 0;
        sender_->GetOpBufferRange(&offset, &length);
        if (bytes < length) {
            sender_->SetOpBufferRange(offset + bytes, length - bytes);
            if (succeeded(socket_.Write(sender_.get()))) return;
            error = -1;
        }
    }
    on_complete_(std::exchange(pending_, request::none), error, bytes);
}

} // namespace framework
