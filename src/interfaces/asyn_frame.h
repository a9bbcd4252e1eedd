#pragma once

#include "interfaces/tag_string.h"
#include "interfaces/unknown.h"

struct IAsynDns;
struct IAsynFile;
struct IAsynFileScatterOperation;
struct IAsynFrameEvents;
struct IAsynIcmpSocket;
struct IAsynIoOperation;
struct IAsynIoOperationEvents;
struct IAsynMessageEvents;
struct IAsynProxyTcpSocket;
struct IAsynSSLSocket;
struct IAsynTcpListener;
struct IAsynTcpListener2;
struct IAsynTcpSocket;
struct IAsynTimerEvents;
struct IAsynUdpSocket;
struct IAsynUdpSocket2;
struct ISpeedLimit;
struct proxy_record;

// How to reach a SOCKS5 proxy.
struct socks5_proxy {
    tagSTRING host;
    std::uint16_t port = 0;
    tagSTRING user;
    tagSTRING password;
};

// The frame: one thread on which every timer, message and completed request is delivered, one callback at a
// time. Methods that need the frame thread answer E_ACCESSDENIED elsewhere.
struct IAsynFrame : IUnknown {
    static constexpr guid iid = "{ECB1468E-DF17-4BAA-9105-84FC292F4B61}"_guid;

    virtual HRESULT AdviseFrameEvents(IAsynFrameEvents* sink) = 0;
    virtual HRESULT UnadviseFrameEvents(IAsynFrameEvents* sink) = 0;

    virtual HRESULT SetTimer(IAsynTimerEvents* sink, std::uint32_t timer_id, std::uint32_t milliseconds,
                             bool repeat) = 0;
    virtual HRESULT KillTimer(IAsynTimerEvents* sink, std::uint32_t timer_id) = 0;
    virtual HRESULT KillTimers(IAsynTimerEvents* sink) = 0;

    // From any thread. A send waits until the message was delivered.
    virtual HRESULT RegisterMessageSink(IAsynMessageEvents* sink) = 0;
    virtual HRESULT UnregisterMessageSink(IAsynMessageEvents* sink) = 0;
    virtual HRESULT PostMessage(IAsynMessageEvents* sink, std::uint32_t type, std::intptr_t object,
                                std::intptr_t argument) = 0;
    virtual HRESULT SendMessage(IAsynMessageEvents* sink, std::uint32_t type, std::intptr_t object,
                                std::intptr_t argument) = 0;
    virtual HRESULT IsInAsynFrameThread() = 0; // S_OK or S_FALSE

    virtual HRESULT CreateAsynIoOperation(IAsynIoOperationEvents* sink, IAsynIoOperation** out) = 0;
    virtual HRESULT PostCompletion(IAsynIoOperation* operation) = 0; // completes it without any I/O
    virtual HRESULT DetachOperations(IAsynIoOperationEvents* sink) = 0;
    virtual HRESULT CreateScatterOperation(IAsynIoOperationEvents* sink, IAsynFileScatterOperation** out) = 0;

    virtual HRESULT CreateTcpListener(IAsynTcpListener** out) = 0;
    virtual HRESULT CreateSock5TcpListener(socks5_proxy proxy, tagSTRING target_host,
                                           std::uint16_t target_port, IAsynTcpListener** out) = 0;
    virtual HRESULT CreateTcpSocket(IAsynTcpSocket** out) = 0;
    virtual HRESULT CreateUdpSocket(IAsynUdpSocket** out) = 0;
    // These end, through the operation, when the file has its size on the disk; whoever wants to use it opens
    // it then. The first makes the file, the second changes one that is there.
    virtual HRESULT CreateFileWithSize(IAsynIoOperation* operation, std::uint32_t size_low,
                                       std::uint32_t size_high, std::uint32_t path_length,
                                       const char* path) = 0;
    virtual HRESULT CreateFileWithSizeChecked(IAsynIoOperation* operation, std::uint32_t size_low,
                                              std::uint32_t size_high, std::uint32_t path_length,
                                              const char* path) = 0;
    virtual HRESULT CreateFile(IAsynFile** out) = 0;
    virtual HRESULT CreateIcmpSocket(IAsynIcmpSocket** out) = 0;
    virtual HRESULT CreateDns(IAsynDns** out) = 0;
    virtual HRESULT CreateSSLSocket(IAsynTcpSocket* inner, IAsynSSLSocket** out) = 0;
    // The proxy type is 1, for SOCKS5. The new socket makes a connection of its own: the reference only has
    // to be a socket of this framework.
    virtual HRESULT CreateProxyTcpSocket(IAsynTcpSocket* reference, std::uint32_t proxy_type,
                                         socks5_proxy proxy, IAsynProxyTcpSocket** out) = 0;
    virtual HRESULT CreateSpeedLimit(ISpeedLimit** out) = 0;
    virtual HRESULT CreateSpeedLimitSocket(IAsynTcpSocket* inner, ISpeedLimit* read, ISpeedLimit* write,
                                           IAsynTcpSocket** out) = 0;

    // Limits on outgoing connections: on the connects under way at a time (Syn), and on the open connections.
    virtual HRESULT SetMaxSynCount(std::uint32_t count) = 0;
    virtual HRESULT GetMaxSynCount(std::uint32_t* count) = 0;
    virtual HRESULT GetSynCount(std::uint32_t* count) = 0;
    virtual HRESULT SetMaxConnection(std::uint32_t count) = 0;
    virtual HRESULT GetMaxConnection(std::uint32_t* count) = 0;
    virtual HRESULT GetConnectionCount(std::uint32_t* count) = 0;

    // Blocks its caller, which must not be the frame thread; setting the event ends the test.
    virtual HRESULT VerifyProxy(proxy_record* proxy, std::intptr_t event, std::uint32_t* result) = 0;

    virtual HRESULT GetSlipSize(std::uint32_t* size) = 0;
    virtual HRESULT AllocSlip(void** slip) = 0;
    virtual HRESULT FreeSlip(void* slip) = 0;
    virtual HRESULT AllocBlock(std::uint32_t size, void** block) = 0; // withdrawn
    virtual HRESULT FreeBlock(void* block) = 0;                       // withdrawn

    virtual HRESULT CreateUdpSocket2(IAsynUdpSocket2** out) = 0;
    virtual HRESULT CreateTcpListener2(IAsynTcpListener2** out) = 0;
    virtual HRESULT CreateSock5UdpSocket(socks5_proxy proxy, IAsynUdpSocket2** out) = 0;
    virtual HRESULT CancelMessages(IAsynMessageEvents* sink) = 0;
};

// Later ids of the same interface.
struct IAsynFrame2 : IAsynFrame {
    static constexpr guid iid = "{6D99D3C0-92D1-4ACE-9E01-D771F1C1F733}"_guid;
};
struct IAsynFrame3 : IAsynFrame2 {
    static constexpr guid iid = "{4A90A048-2A7C-4AB4-A372-5B04B8EB65E0}"_guid;
};
