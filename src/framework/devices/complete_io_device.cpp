#include "framework/devices/complete_io_device.h"

#include "framework/devices/operation_object.h"

namespace framework {

void CAsynCompleteIoDevice::cancel_pending() {
    for (transfer& pending : transfers_)
        if (const com_ptr<CAsynIoOperation> dropped = std::move(pending.operation)) dropped->Detach();
}

HRESULT CAsynCompleteIoDevice::start(IAsynIoOperation* operation, direction dir) {
    transfer& current = transfers_[dir];
    if (current.operation) return E_UNEXPECTED;
    CAsynIoOperation* const started = CAsynIoOperation::from(operation);
    if (!started) return E_INVALIDARG;
    current.offset = started->window_offset();
    current.length = started->window_length();
    current.position = started->record().position;
    current.transferred = 0;
    const HRESULT result = start_part(*device_, *started, dir);
    if (succeeded(result)) current.operation = started;
    return result;
}

HRESULT CAsynCompleteIoDevice::start_part(IAsynIoDevice& device, CAsynIoOperation& operation, direction dir) {
    operation.push_layer(this, {dir});
    const HRESULT result = dir == reading ? device.Read(&operation) : device.Write(&operation);
    if (failed(result)) operation.pop_layer();
    return result;
}

// Starts the request for the rest of the window. Returns false if it cannot be started.
bool CAsynCompleteIoDevice::start_next_part(CAsynIoOperation& operation, direction dir) {
    const transfer& current = transfers_[dir];
    operation.SetOpBufferRange(current.offset + current.transferred, current.length - current.transferred);
    operation.record().position = current.position + current.transferred;
    com_ptr<IAsynIoDevice> device;
    {
        const std::scoped_lock guard(device_lock());
        device = device_;
    }
    return device && succeeded(start_part(*device, operation, dir));
}

void CAsynCompleteIoDevice::OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) {
    const auto dir = static_cast<direction>(record.context[0]);
    transfer& current = transfers_[dir];
    std::int32_t error;
    std::uint32_t bytes;
    operation.GetIoResult(&error, &bytes);
    std::uint64_t position = current.position;
    if (error != 0) {
        position += current.transferred; // shows how far the transfer got
    } else if (dir == reading && bytes == 0) {
        current.transferred = 0; // end of stream: a partial window is reported as 0 bytes
    } else {
        current.transferred += bytes;
        if (current.transferred != current.length) {
            if (start_next_part(operation, dir)) return;
            error = -1;
        }
    }
    current.operation = nullptr;
    operation.SetOpBufferRange(current.offset, current.length);
    operation.record().position = position;
    operation.SetIoResult(error, current.transferred);
    operation.deliver();
}

} // namespace framework
