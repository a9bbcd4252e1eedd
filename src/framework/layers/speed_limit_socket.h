#pragma once

#include "framework/devices/complete_io_device.h"
#include "framework/layers/socket_layer.h"
#include "interfaces/asyn_frame.h"
#include "interfaces/asyn_timer_events.h"
#include "interfaces/speed_limit.h"

namespace framework {

// Another socket, whose reads and writes move no more at a time than their limits grant. When that is
// nothing, the request waits and asks again. One of each kind can wait. For the frame thread only.
class CAsynSpeedLimitSocket final
    : public socket_layer<with_complete_io<IAsynTcpSocket, IAsynTimerEvents, CAsynIoOperationLayer>> {
public:
    // Without a limit, everything goes.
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
    HRESULT start(IAsynIoOperation* operation, direction way);
    HRESULT OnTimer(std::uint32_t way) override;
    void OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) override;

    const com_ptr<IAsynFrame> frame_;
    const com_ptr<ISpeedLimit> limits_[2]; // by direction, as the timers are numbered
    com_ptr<CAsynIoOperation> waiting_[2]; // for something to be granted
};

} // namespace framework
