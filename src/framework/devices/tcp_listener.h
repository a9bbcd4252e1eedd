#pragma once

#include "framework/devices/operation_layers.h"
#include "framework/frame/singleton_instance.h"
#include "interfaces/frame/asyn_tcp_listener.h"
#include "platform/com/com_object.h"

namespace framework {

// A listening socket. Each Accept completes with one connection, attached to the operation as a
// CAsynTcpSocket.
class CAsynTcpListener final : public platform::com_object<IAsynTcpListener2, CAsynIoOperationLayer> {
public:
    explicit CAsynTcpListener(singleton_instance& engine) : engine_(engine), accepts_(engine.accepts) {}

    HRESULT Open(std::uint16_t port, IAsynIoOperation* operation) override {
        return Open2(0, port, operation);
    }
    HRESULT Open2(std::uint32_t address, std::uint16_t port, IAsynIoOperation* operation) override;
    HRESULT GetLocalAddress(IStringSetter* address, std::uint16_t* port) override;
    HRESULT Accept(IAsynIoOperation* operation) override;
    HRESULT Close() override;

private:
    ~CAsynTcpListener() override { close(); }

    void* find_other_interface(const guid& id) override;
    void OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) override;
    bool in_frame_thread() const { return engine_.io_manager.in_frame_thread(); }
    bool listen(platform::endpoint local);
    bool accept(asyn_io_operation& record);
    void close();

    singleton_instance& engine_;
    const std::shared_ptr<accept_manager> accepts_; // shared because a listener may outlive its frame
    platform::unique_handle socket_;                // while it is open
};

} // namespace framework
