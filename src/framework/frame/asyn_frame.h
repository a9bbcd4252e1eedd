#pragma once

#include "framework/devices/operation_object.h"
#include "framework/frame/frame_messages.h"
#include "framework/frame/frame_timers.h"
#include "framework/frame/singleton_instance.h"
#include "framework/proxy/proxy_tester.h"
#include "framework/tls/tls_context.h"
#include "interfaces/com/interface_leak.h"
#include "interfaces/frame/asyn_frame.h"
#include "interfaces/frame/asyn_frame_events.h"
#include "interfaces/frame/asyn_frame_plugin.h"
#include "interfaces/host/download_lib.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/events_raiser.h"

namespace framework {

// The frame's COM object. Methods that other threads may call are safe at any time, also while it stops;
// while no loop runs they fail or are deferred to the next start. A started frame must be stopped before its
// last reference is released.
class CAsynFrame final : public platform::com_object<IAsynFrame3, IAsynFramePlugin, IInterfaceLeak>,
                         private frame_plugin,
                         private timeout_handler,
                         private plugin_support::CEventsRaiser<IAsynFrameEvents> {
public:
    // Starts the frame and registers it with the host, if there is one.
    HRESULT start(IDownloadLib* host, bool run_in_ui_thread, ISetting* settings, IStatDat* statistics);

    HRESULT Init(bool run_in_ui_thread, ISetting* settings, IStatDat* statistics, std::intptr_t) override {
        return start(nullptr, run_in_ui_thread, settings, statistics);
    }
    HRESULT Uninit() override;

    HRESULT AdviseFrameEvents(IAsynFrameEvents* sink) override { return Advise(sink); }
    HRESULT UnadviseFrameEvents(IAsynFrameEvents* sink) override { return Unadvise(sink); }

    HRESULT SetTimer(IAsynTimerEvents* sink, std::uint32_t id, std::uint32_t ms, bool repeat) override;
    HRESULT KillTimer(IAsynTimerEvents* sink, std::uint32_t id) override;
    HRESULT KillTimers(IAsynTimerEvents* sink) override;

    HRESULT RegisterMessageSink(IAsynMessageEvents* sink) override;
    HRESULT UnregisterMessageSink(IAsynMessageEvents* sink) override;
    HRESULT PostMessage(IAsynMessageEvents* sink, std::uint32_t type, std::intptr_t object,
                        std::intptr_t argument) override;
    HRESULT SendMessage(IAsynMessageEvents* sink, std::uint32_t type, std::intptr_t object,
                        std::intptr_t argument) override;
    HRESULT CancelMessages(IAsynMessageEvents* sink) override;
    HRESULT IsInAsynFrameThread() override { return in_frame_thread() ? S_OK : S_FALSE; }

    HRESULT CreateAsynIoOperation(IAsynIoOperationEvents* sink, IAsynIoOperation** out) override;
    HRESULT CreateScatterOperation(IAsynIoOperationEvents* sink, IAsynFileScatterOperation** out) override;
    HRESULT PostCompletion(IAsynIoOperation* operation) override;
    HRESULT DetachOperations(IAsynIoOperationEvents* sink) override;

    HRESULT CreateTcpSocket(IAsynTcpSocket** out) override;
    HRESULT CreateTcpListener(IAsynTcpListener** out) override;
    HRESULT CreateTcpListener2(IAsynTcpListener2** out) override;
    HRESULT CreateUdpSocket(IAsynUdpSocket** out) override;
    HRESULT CreateUdpSocket2(IAsynUdpSocket2** out) override;
    HRESULT CreateIcmpSocket(IAsynIcmpSocket** out) override;
    HRESULT CreateDns(IAsynDns** out) override;
    HRESULT CreateSSLSocket(IAsynTcpSocket* inner, IAsynSSLSocket** out) override;
    HRESULT CreateSpeedLimit(ISpeedLimit** out) override;
    HRESULT CreateSpeedLimitSocket(IAsynTcpSocket* inner, ISpeedLimit* read, ISpeedLimit* write,
                                   IAsynTcpSocket** out) override;

    HRESULT CreateFile(IAsynFile** out) override;
    HRESULT CreateFileWithSize(IAsynIoOperation* operation, std::uint32_t size_low, std::uint32_t size_high,
                               std::uint32_t path_length, const char* path) override;
    HRESULT CreateFileWithSizeChecked(IAsynIoOperation* operation, std::uint32_t size_low,
                                      std::uint32_t size_high, std::uint32_t path_length,
                                      const char* path) override;

    HRESULT CreateProxyTcpSocket(IAsynTcpSocket* reference, std::uint32_t proxy_type, socks5_proxy proxy,
                                 IAsynProxyTcpSocket** out) override;
    HRESULT CreateSock5TcpListener(socks5_proxy proxy, tagSTRING target_host, std::uint16_t target_port,
                                   IAsynTcpListener** out) override;
    HRESULT CreateSock5UdpSocket(socks5_proxy proxy, IAsynUdpSocket2** out) override;
    HRESULT VerifyProxy(proxy_record* proxy, std::intptr_t event, std::uint32_t* result) override;

    HRESULT SetMaxSynCount(std::uint32_t count) override;
    HRESULT GetMaxSynCount(std::uint32_t* count) override;
    HRESULT GetSynCount(std::uint32_t* count) override;
    HRESULT SetMaxConnection(std::uint32_t count) override;
    HRESULT GetMaxConnection(std::uint32_t* count) override;
    HRESULT GetConnectionCount(std::uint32_t* count) override;

    HRESULT GetSlipSize(std::uint32_t* size) override;
    HRESULT AllocSlip(void** slip) override;
    HRESULT FreeSlip(void* slip) override;
    HRESULT AllocBlock(std::uint32_t size, void** block) override;
    HRESULT FreeBlock(void* block) override;

    HRESULT GetModuleLeaks(tagSTRING, IStringSetter* leaks) override { return GetAllLeaks(leaks); }
    HRESULT GetAllLeaks(IStringSetter* leaks) override { return leaks->Set(0, ""); }

private:
    ~CAsynFrame() override;

    using operation_map = std::map<CAsynIoOperation*, com_ptr<CAsynIoOperation>>;

    void* find_other_interface(const guid& id) override;
    bool start_threads();
    bool in_frame_thread() const { return engine_.io_manager.in_frame_thread(); }
    com_ptr<CAsynIoOperation> create_operation(IAsynIoOperationEvents* sink);
    template <class Device, class Interface, class Engine>
    HRESULT create_device(Interface** out, Engine& engine);

    void on_frame_start() override;
    void on_loop_leave() override;
    void on_frame_stop() override;
    void on_timeout() override; // every second

    bool started_ = false; // start and Uninit are called by one thread
    com_ptr<IDownloadLib> host_;
    singleton_instance engine_;
    tls_context tls_{engine_.settings};
    frame_messages messages_{engine_.io_manager};
    proxy_tester proxy_tester_{engine_, messages_};
    frame_timers timers_{engine_.io_manager.timers()};
    const std::shared_ptr<CAsynIoOperationObjects> operations_ = std::make_shared<CAsynIoOperationObjects>();

    // Operations that other threads have completed. The frame holds a reference until it is the last one, so
    // that they are destroyed on the frame thread.
    std::mutex completed_elsewhere_lock_;
    operation_map completed_elsewhere_;
};

} // namespace framework
