#include "framework/devices/complete_io_device.h"

#include "framework/devices/operation_object.h"

namespace framework {

void CAsynCompleteIoDevice::cancel_pending() {
    for (transfer& pending : transfers_)
        if (const com_ptr<CAsynIoOperation> dropped = std::move(pending.operation)) dropped->Detach();
}

HRESULT CAsynCompleteIoDevice::start(IAsynIoOperation* operation, direction way) {
    transfer& wanted = transfers_[way];
    if (wanted.operation) return E_UNEXPECTED;
    CAsynIoOperation* const started = CAsynIoOperation::from(operation);
    if (!started) return E_INVALIDARG;
    wanted.offset = started->window_offset();
    wanted.length = started->window_length();
    wanted.position = started->record().position;
    wanted.moved = 0;
    const HRESULT result = move_some(*device_, *started, way);
    if (succeeded(result)) wanted.operation = started;
    return result;
}

HRESULT CAsynCompleteIoDevice::move_some(IAsynIoDevice& device, CAsynIoOperation& operation, direction way) {
    operation.push_layer(this, {way});
    const HRESULT result = way == reading ? device.Read(&operation) : device.Write(&operation);
    if (failed(result)) operation.pop_layer();
    return result;
}

// Starts the request for the rest of the window. Returns false if it cannot be started.
bool CAsynCompleteIoDevice::move_more(CAsynIoOperation& operation, direction way) {
    const transfer& current = transfers_[way];
    operation.SetOpBufferRange(current.offset + current.moved, current.length - current.moved);
    operation.record().position = current.position + current.moved;
    com_ptr<IAsynIoDevice> device;
    {
        const std::scoped_lock guard(device_lock());
        device = device_;
    }
    return device && succeeded(move_some(*device, operation, way));
}

void CAsynCompleteIoDevice::OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) {
    const auto way = static_cast<direction>(record.context[0]);
    transfer& current = transfers_[way];
    std::int32_t error;
    std::uint32_t bytes;
    operation.GetIoResult(&error, &bytes);
    std::uint64_t position = current.position;
    if (error != 0) {
        position += current.moved; // shows how far the transfer got
    } else if (way == reading && bytes == 0) {
        current.moved = 0; // end of stream: a partial window is reported as 0 bytes
    } else {
        current.moved += bytes;
        if (current.moved != current.length) {
            if (move_more(operation, way)) return;
            error = -1;
        }
    }
    current.operation = nullptr;
    operation.SetOpBufferRange(current.offset, current.length);
    operation.record().position = position;
    operation.SetIoResult(error, current.moved);
    operation.deliver();
}

} // namespace framework
