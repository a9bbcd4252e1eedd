#include "framework/devices/complete_io_device.h"

#include "framework/devices/operation_object.h"

#include <bit>

namespace framework {

// What the layer remembers while a read or write runs: what the client wanted, and how much of it was moved.
struct CAsynCompleteIoDevice::progress {
    direction way;
    std::uint32_t offset;
    std::uint32_t length;
    std::uint32_t moved;
    std::uint32_t unused;
    std::uint32_t position_low; // in a file
    std::uint32_t position_high;

    void set_position(CAsynIoOperation& operation, std::uint32_t moved) const {
        const std::uint64_t at = (std::uint64_t{position_high} << 32 | position_low) + moved;
        operation.SetOpPosition(static_cast<std::uint32_t>(at), static_cast<std::uint32_t>(at >> 32));
    }
};

void CAsynCompleteIoDevice::cancel_pending() {
    for (com_ptr<CAsynIoOperation>& pending : pending_)
        if (const com_ptr<CAsynIoOperation> dropped = std::move(pending)) dropped->Detach();
}

HRESULT CAsynCompleteIoDevice::start(IAsynIoOperation* operation, direction way) {
    if (pending_[way]) return E_UNEXPECTED;
    CAsynIoOperation* const started = CAsynIoOperation::from(operation);
    if (!started) return E_INVALIDARG;
    progress at{.way = way};
    std::uint64_t position;
    started->GetOpBufferRange(&at.offset, &at.length);
    started->GetOpPosition(&position);
    at.position_low = static_cast<std::uint32_t>(position);
    at.position_high = static_cast<std::uint32_t>(position >> 32);
    const HRESULT result = move_some(*started, at);
    if (succeeded(result)) pending_[way] = started;
    return result;
}

HRESULT CAsynCompleteIoDevice::move_some(CAsynIoOperation& operation, const progress& at) {
    if (!device_) return E_UNEXPECTED;
    operation.push_layer(this, std::bit_cast<std::array<std::uint32_t, 7>>(at));
    const HRESULT result = at.way == reading ? device_->Read(&operation) : device_->Write(&operation);
    if (failed(result)) operation.pop_layer();
    return result;
}

void CAsynCompleteIoDevice::OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) {
    auto at = std::bit_cast<progress>(record.context);
    std::int32_t error;
    std::uint32_t bytes;
    operation.GetIoResult(&error, &bytes);
    if (error != 0) {
        at.set_position(operation, at.moved); // how far it got
        return finish(operation, at, error, at.moved);
    }
    at.moved += bytes;
    const bool has_ended = at.way == reading && bytes == 0; // the peer sends no more, and nothing counts
    if (at.moved != at.length && !has_ended) {
        operation.SetOpBufferRange(at.offset + at.moved, at.length - at.moved);
        at.set_position(operation, at.moved);
        if (succeeded(move_some(operation, at))) return;
        error = -1;
    }
    at.set_position(operation, 0);
    finish(operation, at, error, has_ended ? 0 : at.moved);
}

void CAsynCompleteIoDevice::finish(CAsynIoOperation& operation, const progress& at, std::int32_t error,
                                   std::uint32_t bytes) {
    if (pending_[at.way] == &operation) pending_[at.way] = nullptr;
    operation.SetOpBufferRange(at.offset, at.length);
    operation.SetIoResult(error, bytes);
    operation.deliver();
}

} // namespace framework
