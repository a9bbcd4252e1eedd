#pragma once

#include "interfaces/com/tag_string.h"
#include "interfaces/com/unknown.h"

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

// The outcome of IAsynFrame::VerifyProxy.
enum proxy_test_result : std::uint32_t {
    proxy_works = 0,
    proxy_unreachable = 1, // or a SOCKS5 negotiation failed without a refusal
    proxy_refused = 2,     // HTTP status 407, or a SOCKS5 refusal or protocol error
    proxy_test_cancelled = 3,
    proxy_test_failed = 4,    // for another reason, such as an HTTP answer without a complete header
    proxy_test_not_run = 255, // the frame's loop does not run or has ended meanwhile, or the event is invalid
};

// The address and credentials of a SOCKS5 proxy.
struct socks5_proxy {
    tagSTRING host;
    std::uint16_t port = 0;
    tagSTRING user;
    tagSTRING password;
};

// The frame: one thread that delivers every timer, message and completion, one callback at a time.
//
// A method marked "Frame thread only" returns E_ACCESSDENIED on any other thread. The others may be called
// from any thread, unless they say otherwise. All return S_OK on success, and an interface pointer stored in
// `out` carries one reference for the caller.
struct IAsynFrame : IUnknown {
    static constexpr guid iid = "{ECB1468E-DF17-4BAA-9105-84FC292F4B61}"_guid;

    // Subscribes the sink to the frame's start and stop, and holds a reference to it. Returns E_UNEXPECTED if
    // it is already subscribed.
    virtual HRESULT AdviseFrameEvents(IAsynFrameEvents* sink) = 0;
    // Unsubscribes and releases the sink. Returns E_UNEXPECTED if it is not subscribed.
    virtual HRESULT UnadviseFrameEvents(IAsynFrameEvents* sink) = 0;

    // Starts a timer that calls sink->OnTimer(timer_id), once or repeatedly, and holds a reference to the
    // sink. A one-shot timer is removed before its callback, which may set it again. Returns E_UNEXPECTED if
    // the sink already has a timer with this id, and E_INVALIDARG for a null sink, an interval of 24 hours or
    // more, or a repeating interval of 0. Frame thread only.
    virtual HRESULT SetTimer(IAsynTimerEvents* sink, std::uint32_t timer_id, std::uint32_t milliseconds,
                             bool repeat) = 0;
    // Cancels one timer. Returns E_UNEXPECTED if it is not set. Frame thread only.
    virtual HRESULT KillTimer(IAsynTimerEvents* sink, std::uint32_t timer_id) = 0;
    // Cancels all timers of the sink, if it has any. Frame thread only.
    virtual HRESULT KillTimers(IAsynTimerEvents* sink) = 0;

    // Registers the sink for messages and holds a reference to it. Returns E_UNEXPECTED if it is already
    // registered, and E_INVALIDARG for null. The other message methods return E_UNEXPECTED for a sink that is
    // not registered.
    virtual HRESULT RegisterMessageSink(IAsynMessageEvents* sink) = 0;
    // Cancels the sink's queued messages as CancelMessages does, then releases the sink.
    virtual HRESULT UnregisterMessageSink(IAsynMessageEvents* sink) = 0;
    // Queues a call of sink->OnMessage on the frame thread and returns at once.
    virtual HRESULT PostMessage(IAsynMessageEvents* sink, std::uint32_t type, std::intptr_t object,
                                std::intptr_t argument) = 0;
    // Queues a message and blocks until OnMessage has returned; on the frame thread, calls it directly.
    // Returns E_FAIL if the message is cancelled or the frame is not running. The sink's result is ignored.
    virtual HRESULT SendMessage(IAsynMessageEvents* sink, std::uint32_t type, std::intptr_t object,
                                std::intptr_t argument) = 0;
    // Returns S_OK on the frame thread and S_FALSE on any other.
    virtual HRESULT IsInAsynFrameThread() = 0;

    // Creates an operation without a buffer, whose completions go to the sink. It holds a reference to the
    // sink until it is detached or destroyed. Returns E_INVALIDARG for a null argument. Frame thread only.
    virtual HRESULT CreateAsynIoOperation(IAsynIoOperationEvents* sink, IAsynIoOperation** out) = 0;
    // Queues the operation's completion without any I/O, with the result that the caller has set. Returns
    // E_INVALIDARG if the operation is busy (see IAsynIoOperation) or was not created by the framework.
    virtual HRESULT PostCompletion(IAsynIoOperation* operation) = 0;
    // Detaches all operations of the sink: their requests go on, but the sink is not notified. Returns
    // E_INVALIDARG for null. Frame thread only.
    virtual HRESULT DetachOperations(IAsynIoOperationEvents* sink) = 0;
    // Creates an operation that can also carry a page list. Returns E_INVALIDARG for a null argument.
    virtual HRESULT CreateScatterOperation(IAsynIoOperationEvents* sink, IAsynFileScatterOperation** out) = 0;

    // The device factories. A new device is not yet open. Those that are for the frame thread only return
    // E_INVALIDARG for a null `out`.

    // Creates a TCP listener. Frame thread only.
    virtual HRESULT CreateTcpListener(IAsynTcpListener** out) = 0;
    // Creates a listener that accepts a connection from the target through a SOCKS5 proxy (BIND). Frame
    // thread only.
    virtual HRESULT CreateSock5TcpListener(socks5_proxy proxy, tagSTRING target_host,
                                           std::uint16_t target_port, IAsynTcpListener** out) = 0;
    // Creates a TCP socket. Frame thread only.
    virtual HRESULT CreateTcpSocket(IAsynTcpSocket** out) = 0;
    // Creates a UDP socket. Frame thread only.
    virtual HRESULT CreateUdpSocket(IAsynUdpSocket** out) = 0;
    // Starts creating a file of the given size, overwriting an existing one. The operation completes when the
    // space is reserved, or with the file error; the file is not left open. Returns E_INVALIDARG for a size
    // of 0, an empty path, or an operation that is busy or not the framework's. Frame thread only.
    virtual HRESULT CreateFileWithSize(IAsynIoOperation* operation, std::uint32_t size_low,
                                       std::uint32_t size_high, std::uint32_t path_length,
                                       const char* path) = 0;
    // Starts growing or shrinking an existing file to the given size; a missing file completes the operation
    // with an error. Otherwise like CreateFileWithSize. Frame thread only.
    virtual HRESULT CreateFileWithSizeChecked(IAsynIoOperation* operation, std::uint32_t size_low,
                                              std::uint32_t size_high, std::uint32_t path_length,
                                              const char* path) = 0;
    // Creates a file device; the disk is not touched before its Open. Frame thread only.
    virtual HRESULT CreateFile(IAsynFile** out) = 0;
    // Creates an ICMP socket. Frame thread only.
    virtual HRESULT CreateIcmpSocket(IAsynIcmpSocket** out) = 0;
    // Creates a host name resolver. Frame thread only.
    virtual HRESULT CreateDns(IAsynDns** out) = 0;
    // Creates a TLS client that holds a reference to `inner`. Returns E_INVALIDARG for a null argument.
    virtual HRESULT CreateSSLSocket(IAsynTcpSocket* inner, IAsynSSLSocket** out) = 0;
    // Creates a TCP socket that connects through a proxy. Returns E_NOTIMPL unless `proxy_type` is 1
    // (SOCKS5), and E_UNEXPECTED unless `reference` is a plain TCP socket of this framework. The reference
    // socket is only checked: the new one makes its own connection. Frame thread only, but returns
    // E_UNEXPECTED on other threads.
    virtual HRESULT CreateProxyTcpSocket(IAsynTcpSocket* reference, std::uint32_t proxy_type,
                                         socks5_proxy proxy, IAsynProxyTcpSocket** out) = 0;
    // Creates a speed limit that is unlimited and has no parent.
    virtual HRESULT CreateSpeedLimit(ISpeedLimit** out) = 0;
    // Creates a socket that throttles the reads and writes of `inner`; a null limit leaves that direction
    // unlimited. Returns E_INVALIDARG if `inner` or `out` is null.
    virtual HRESULT CreateSpeedLimitSocket(IAsynTcpSocket* inner, ISpeedLimit* read, ISpeedLimit* write,
                                           IAsynTcpSocket** out) = 0;

    // The limits on outgoing connections. A connection counts from the start of its look-up or connect until
    // its socket is closed, even if the connect failed; accepted ones do not count. The setters return
    // E_INVALIDARG for 0 and have no effect unless the frame runs; the getters return E_INVALIDARG for null.

    // Sets the maximum number of half-open connects; further connects wait. The limit in effect may be lower:
    // the settings cap it, and reserve some connects for other programs (2 by default).
    virtual HRESULT SetMaxSynCount(std::uint32_t count) = 0;
    // Gets the maximum number of half-open connects that is in effect.
    virtual HRESULT GetMaxSynCount(std::uint32_t* count) = 0;
    // Gets the number of connects that are waiting or half-open.
    virtual HRESULT GetSynCount(std::uint32_t* count) = 0;
    // Sets the maximum number of open connections; further connects wait. Very large values are capped.
    virtual HRESULT SetMaxConnection(std::uint32_t count) = 0;
    // Gets the maximum number of open connections that is in effect.
    virtual HRESULT GetMaxConnection(std::uint32_t* count) = 0;
    // Gets the number of open connections.
    virtual HRESULT GetConnectionCount(std::uint32_t* count) = 0;

    // Tests a proxy and blocks until the test is over. Type 1 logs in to a SOCKS5 proxy and type 2 sends an
    // HTTP request; any other type is changed to 3 and only connects. `event` is the handle of an event,
    // which the call resets first; setting it after that cancels the test. In port-less mode, which has no
    // receive timeouts, a silent proxy keeps the call waiting until it is cancelled or the frame stops.
    // Returns S_OK whatever the outcome, which is stored in `result` as a proxy_test_result.
    // Returns E_ACCESSDENIED on the frame thread, which has to do the I/O, and E_INVALIDARG for a null
    // argument, a length above 256 or an empty host (result 1).
    virtual HRESULT VerifyProxy(proxy_record* proxy, std::intptr_t event, std::uint32_t* result) = 0;

    // Gets the size of a slip: one page of the memory pool, the unit of scatter and gather transfers.
    virtual HRESULT GetSlipSize(std::uint32_t* size) = 0;
    // Allocates a slip. Stores null and returns E_FAIL if memory has run out.
    virtual HRESULT AllocSlip(void** slip) = 0;
    // Returns a slip to the pool.
    virtual HRESULT FreeSlip(void* slip) = 0;
    // Obsolete: both fail an assertion and abort the process.
    virtual HRESULT AllocBlock(std::uint32_t size, void** block) = 0;
    virtual HRESULT FreeBlock(void* block) = 0;

    // More device factories. These check for a null `out` (E_INVALIDARG) before they check the thread.

    // Creates a UDP socket that can be bound to one local address. Frame thread only.
    virtual HRESULT CreateUdpSocket2(IAsynUdpSocket2** out) = 0;
    // Creates a TCP listener that can be bound to one local address. Frame thread only.
    virtual HRESULT CreateTcpListener2(IAsynTcpListener2** out) = 0;
    // Creates a UDP socket whose datagrams are relayed by a SOCKS5 proxy. Frame thread only.
    virtual HRESULT CreateSock5UdpSocket(socks5_proxy proxy, IAsynUdpSocket2** out) = 0;

    // Removes the sink's queued messages and calls OnMessageCanceled for each, on the calling thread. The
    // sink stays registered.
    virtual HRESULT CancelMessages(IAsynMessageEvents* sink) = 0;
};

// Newer IIDs of the same interface; they add no methods.
struct IAsynFrame2 : IAsynFrame {
    static constexpr guid iid = "{6D99D3C0-92D1-4ACE-9E01-D771F1C1F733}"_guid;
};
struct IAsynFrame3 : IAsynFrame2 {
    static constexpr guid iid = "{4A90A048-2A7C-4AB4-A372-5B04B8EB65E0}"_guid;
};
