#include "framework/devices/operation_object.h"

namespace framework {
namespace {

template <class T>
void store(T* out, T value) {
    if (out) *out = value;
}

} // namespace

CAsynIoOperation::CAsynIoOperation(asyn_io_manager& manager,
                                   std::shared_ptr<CAsynIoOperationObjects> registry,
                                   IAsynIoOperationEvents* sink)
    : record_(manager, *this), registry_(std::move(registry)), listeners_{sink, {}} {
    registry_->add(*this);
}

CAsynIoOperation* CAsynIoOperation::from(IAsynIoOperation* operation) {
    com_ptr<IAsynIoOperationObject> own;
    CAsynIoOperation* object = nullptr;
    if (operation && succeeded(operation->QueryInterface(IAsynIoOperationObject::iid, own.out_void())))
        own->GetOperationObject(&object);
    return object;
}

void* CAsynIoOperation::find_other_interface(const guid& id) {
    return id == IAsynIoOperation::iid ? static_cast<IAsynIoOperation*>(this) : nullptr;
}

HRESULT CAsynIoOperation::GetOperationObject(CAsynIoOperation** object) {
    *object = this;
    return S_OK;
}

bool CAsynIoOperation::has_buffer_window() const {
    return window_length_ != 0 && std::uint64_t{window_offset_} + window_length_ <= record_.buffer_size();
}

void CAsynIoOperation::push_layer(CAsynIoOperationLayer* layer, const layer_context& context) {
    listeners_.layers.push_back({layer, this, context});
}

void CAsynIoOperation::pop_layer() {
    listeners_.layers.pop_back();
}

void CAsynIoOperation::deliver() {
    if (!listeners_.layers.empty()) {
        const layer_record top = std::move(listeners_.layers.back());
        listeners_.layers.pop_back();
        top.layer->OnLayerComplete(*this, top);
    } else if (const com_ptr<IAsynIoOperationEvents> sink = listeners_.sink) {
        sink->OnIoComplete(this);
    }
}

void CAsynIoOperation::on_io_complete(asyn_io_operation&) {
    const auto request = com_ptr<CAsynIoOperation>::attach(this);
    if (listeners_.sink) deliver();
}

HRESULT CAsynIoOperation::SetOpParam(std::intptr_t param) {
    param_ = param;
    return S_OK;
}

HRESULT CAsynIoOperation::GetOpParam(std::intptr_t* param) {
    if (!param) return E_INVALIDARG;
    *param = param_;
    return S_OK;
}

HRESULT CAsynIoOperation::SetIoResult(std::int32_t error, std::uint32_t bytes) {
    record_.set_result(error, bytes);
    return S_OK;
}

HRESULT CAsynIoOperation::GetIoResult(std::int32_t* error, std::uint32_t* bytes) {
    store(error, record_.result_error());
    store(bytes, record_.bytes);
    return S_OK;
}

HRESULT CAsynIoOperation::SetOpObject(IUnknown* object) {
    object_ = object;
    return S_OK;
}

HRESULT CAsynIoOperation::GetOpObject(IUnknown** object) {
    if (!object) return E_INVALIDARG;
    *object = com_ptr<IUnknown>(object_).detach();
    return S_OK;
}

HRESULT CAsynIoOperation::NewOpBuffer(std::uint32_t size) {
    if (size == 0) return E_INVALIDARG;
    return record_.resize_buffer(size) ? S_OK : E_FAIL;
}

HRESULT CAsynIoOperation::GetOpBuffer(char** data, std::uint32_t* size) {
    store(data, record_.buffer());
    store(size, record_.buffer_size());
    return S_OK;
}

HRESULT CAsynIoOperation::FreeOpBuffer() {
    record_.free_buffer();
    return S_OK;
}

HRESULT CAsynIoOperation::SetOpBufferRange(std::uint32_t offset, std::uint32_t length) {
    if (length == 0 || std::uint64_t{offset} + length > record_.buffer_size()) return E_INVALIDARG;
    window_offset_ = offset;
    window_length_ = length;
    return S_OK;
}

HRESULT CAsynIoOperation::GetOpBufferRange(std::uint32_t* offset, std::uint32_t* length) {
    store(offset, window_offset_);
    store(length, window_length_);
    return S_OK;
}

HRESULT CAsynIoOperation::SetOpPosition(std::uint32_t low, std::uint32_t high) {
    record_.position = std::uint64_t{high} << 32 | low;
    return S_OK;
}

HRESULT CAsynIoOperation::GetOpPosition(std::uint64_t* position) {
    if (!position) return E_INVALIDARG;
    *position = record_.position;
    return S_OK;
}

HRESULT CAsynIoOperation::SetPeerAddress(std::uint32_t address, std::uint16_t port) {
    record_.peer = {address, port};
    return S_OK;
}

HRESULT CAsynIoOperation::GetPeerAddress(std::uint32_t* address, std::uint16_t* port) {
    if (!address || !port) return E_INVALIDARG;
    *address = record_.peer.address;
    *port = record_.peer.port;
    return S_OK;
}

// The listeners are released outside the registry's lock.
HRESULT CAsynIoOperation::Detach() {
    const operation_listeners dropped = registry_->remove(*this);
    return S_OK;
}

HRESULT CAsynIoOperation::SetSegmentCount(std::uint32_t count) {
    if (count == 0) return E_INVALIDARG;
    try {
        record_.segments.resize(count);
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
    return S_OK;
}

HRESULT CAsynIoOperation::GetSegments(std::uint32_t* count, void*** segments) {
    store(count, static_cast<std::uint32_t>(record_.segments.size()));
    store(segments, record_.segments.data());
    return S_OK;
}

HRESULT CAsynIoOperation::SetCurrentSegment(std::uint32_t index) {
    if (index >= record_.segments.size()) return E_INVALIDARG;
    current_segment_ = index;
    return S_OK;
}

HRESULT CAsynIoOperation::GetCurrentSegment(std::uint32_t* index) {
    if (!index) return E_INVALIDARG;
    *index = current_segment_;
    return S_OK;
}

} // namespace framework
