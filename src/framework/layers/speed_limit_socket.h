#pragma once

#include "framework/devices/complete_io_device.h"
#include "framework/layers/socket_layer.h"
#include "interfaces/frame/asyn_frame.h"
#include "interfaces/frame/asyn_timer_events.h"
#include "interfaces/frame/speed_limit.h"

namespace framework {

// Wraps a socket so that each read and write transfers at most what its limit grants. A request that is
// granted nothing retries on a timer; one read and one write can wait like this. Frame thread only.
class CAsynSpeedLimitSocket final
    : public socket_layer<with_complete_io<IAsynTcpSocket, IAsynTimerEvents, CAsynIoOperationLayer>> {
public:
    // A null limit leaves that direction unlimited.
    CAsynSpeedLimitSocket(IAsynFrame* frame, IAsynTcpSocket* inner, ISpeedLimit* read, ISpeedLimit* write)
        : socket_layer(inner), frame_(frame), limits_{write, read} {}

    HRESULT Read(IAsynIoOperation* operation) override { return start(operation, reading); }
    HRESULT Write(IAsynIoOperation* operation) override { return start(operation, writing); }
    HRESULT Close() override;

    HRESULT Connect(IAsynIoOperation* operation, std::uint32_t host_length, const char* host,
                    std::uint16_t port, std::int32_t priority) override {
        return inner_->Connect(operation, host_length, host, port, priority);
    }

private:
    bool in_frame_thread() const override { return frame_->IsInAsynFrameThread() == S_OK; }
    HRESULT start(IAsynIoOperation* operation, direction dir);
    HRESULT OnTimer(std::uint32_t dir) override;
    void OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) override;

    const com_ptr<IAsynFrame> frame_;
    const com_ptr<ISpeedLimit> limits_[2]; // by direction, which is also the timer id
    com_ptr<CAsynIoOperation> waiting_[2]; // requests that wait for a grant
    std::uint32_t unused_grant_ = 0; // what short reads were charged for in vain; the next read uses it first
};

} // namespace framework
