#include "framework/layers/speed_limit_socket.h"

#include "framework/devices/asyn_io_device.h"

#include <algorithm>

namespace framework {

HRESULT CAsynSpeedLimitSocket::start(IAsynIoOperation* operation, direction dir) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (waiting_[dir]) return E_UNEXPECTED;
    const auto transfer = dir == reading ? &IAsynTcpSocket::Read : &IAsynTcpSocket::Write;
    if (!limits_[dir]) return (inner_.get()->*transfer)(operation);
    CAsynIoOperation* const started = CAsynIoOperation::from(operation);
    if (!started || started->is_busy() || !started->has_buffer_window()) return E_INVALIDARG;

    const std::uint32_t offset = started->window_offset();
    const std::uint32_t length = started->window_length();
    const std::uint32_t left_over = dir == reading ? std::min(unused_grant_, length) : 0;
    std::uint32_t granted = 0;
    std::uint32_t wait = 0;
    if (left_over < length) limits_[dir]->Request(length - left_over, &granted, &wait);
    unused_grant_ -= left_over;
    granted += left_over;
    if (granted == 0) {
        const HRESULT set = frame_->SetTimer(this, dir, wait, false);
        if (succeeded(set)) waiting_[dir] = started;
        return set;
    }
    // On completion a read keeps the granted window; a write has its original one restored.
    started->push_layer(this, {dir, offset, dir == reading ? granted : length});
    started->SetOpBufferRange(offset, granted);
    const HRESULT result = (inner_.get()->*transfer)(started);
    if (failed(result)) {
        started->pop_layer();
        started->SetOpBufferRange(offset, length);
    }
    return result;
}

// The client already got S_OK, so a request that is refused now must still complete.
HRESULT CAsynSpeedLimitSocket::OnTimer(std::uint32_t dir) {
    const com_ptr<CAsynIoOperation> operation = std::move(waiting_[dir]);
    if (operation && failed(start(operation.get(), static_cast<direction>(dir))))
        complete_operation(operation.get(), -1);
    return S_OK;
}

void CAsynSpeedLimitSocket::OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) {
    const auto [dir, offset, length] = record.context;
    std::int32_t error;
    std::uint32_t bytes;
    operation.GetIoResult(&error, &bytes);
    if (error == 0) limits_[dir]->AddBytes(bytes);
    if (error == 0 && dir == reading) unused_grant_ += length - bytes;
    operation.SetOpBufferRange(offset, length);
    operation.deliver();
}

HRESULT CAsynSpeedLimitSocket::Close() {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    const HRESULT closed = inner_->Close();
    for (const std::uint32_t dir : {reading, writing})
        if (const com_ptr<CAsynIoOperation> dropped = std::move(waiting_[dir])) {
            frame_->KillTimer(this, dir);
            dropped->Detach();
        }
    cancel_complete_io();
    return closed;
}

} // namespace framework
