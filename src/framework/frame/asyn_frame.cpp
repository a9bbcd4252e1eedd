#include "framework/frame/asyn_frame.h"

#include "framework/devices/icmp_socket.h"
#include "framework/devices/tcp_listener.h"
#include "framework/devices/tcp_socket.h"
#include "framework/devices/udp_socket.h"
#include "framework/dns/asyn_dns.h"
#include "framework/dns/resolver.h"
#include "framework/files/asyn_file.h"
#include "framework/layers/speed_limit.h"
#include "framework/layers/speed_limit_socket.h"
#include "framework/proxy/socks_listener.h"
#include "framework/proxy/socks_tcp_socket.h"
#include "framework/proxy/socks_udp_socket.h"
#include "framework/tls/ssl_socket.h"
#include "interfaces/frame/connect_manager.h"
#include "mempool/mempool.h"
#include "plugin_support/base/assertion.h"

namespace framework {
namespace {

using platform::catch_bad_alloc;

constexpr std::uint32_t housekeeping_ms = 1000;

io_mode choose_mode(bool run_in_ui_thread, const plugin_support::setting& settings) {
    if (run_in_ui_thread) return io_mode::ui;
    return settings.get_bool("system", "force_win98", false) ? io_mode::port_less : io_mode::port;
}

HRESULT copy_out(std::uint32_t* out, std::uint32_t count) {
    if (!out) return E_INVALIDARG;
    *out = count;
    return S_OK;
}

plugin_support::proxy_info copy_of(socks5_proxy proxy) {
    return {plugin_support::SOCKS5_PROXY, std::string(proxy.host.view()), proxy.port,
            std::string(proxy.user.view()), std::string(proxy.password.view())};
}

// The text and the line number are fixed, because reports are recognised by them.
[[noreturn]] void fail_as_obsolete(const std::string& method, std::int32_t line) {
    constexpr const char* is_obsolete = "\xD2\xD1\xBE\xAD\xD7\xF7\xB7\xCF"; // in GBK
    plugin_support::assert_failed("(\"CAsynFrame::" + method + is_obsolete + "\",NULL)", "vorhelm_assert",
                                  "AsynFrame", line);
}

} // namespace

CAsynFrame::~CAsynFrame() {
    vorhelm_assert(!started_);
    engine_.io_manager.drop_queue(); // before the members that own its entries are destroyed
}

void* CAsynFrame::find_other_interface(const guid& id) {
    return id == IAsynFrame::iid || id == IAsynFrame2::iid ? static_cast<IAsynFrame3*>(this) : nullptr;
}

HRESULT CAsynFrame::start(IDownloadLib* host, bool run_in_ui_thread, ISetting* settings,
                          IStatDat* statistics) {
    if (started_) return E_UNEXPECTED;
    if (!acquire_resolver()) return E_FAIL;
    started_ = true;
    engine_.settings = plugin_support::setting(settings);
    engine_.statistics = plugin_support::stat_data(statistics);
    engine_.io_manager.set_mode(choose_mode(run_in_ui_thread, engine_.settings));
    messages_.begin_sending();
    engine_.connects->start();
    host_ = host;
    if (host_) {
        host_->RegisterObject(IConnectManager::iid, &engine_.connects->reports());
        host_->RegisterObject(IAsynFrame::iid, static_cast<IAsynFrame3*>(this));
    }
    if (start_threads()) return S_OK;
    on_loop_leave(); // the loop did not run, so nobody else calls it
    Uninit();
    return E_FAIL;
}

bool CAsynFrame::start_threads() {
    if (!engine_.io_manager.uses_port() && !engine_.accepts->start()) return false;
    return engine_.file_helper.start() && engine_.io_manager.start(*this);
}

// What could still post a completion ends before the queue is dropped.
HRESULT CAsynFrame::Uninit() {
    if (!started_) return E_UNEXPECTED;
    engine_.io_manager.stop();
    engine_.file_helper.stop();
    engine_.io_manager.queue().wait_for_file_transfers();
    engine_.accepts->stop();
    if (host_) {
        host_->UnregisterObject(IConnectManager::iid);
        host_->UnregisterObject(IAsynFrame::iid);
    }
    host_ = nullptr;
    release_resolver(engine_.io_manager);
    timers_.abandon_all();
    operations_->abandon_all();
    engine_.io_manager.drop_queue();
    tls_.reset();
    engine_.statistics = {};
    engine_.settings = {};
    started_ = false;
    return S_OK;
}

void CAsynFrame::on_frame_start() {
    engine_.io_manager.timers().set_timer(*this, housekeeping_ms, true);
    raise(&IAsynFrameEvents::OnFrameStart);
}

void CAsynFrame::on_loop_leave() {
    messages_.end_sending();
    proxy_tester_.stop();
    engine_.connects->stop();
}

void CAsynFrame::on_frame_stop() {
    raise(&IAsynFrameEvents::OnFrameStop);
    operation_map released;
    const std::scoped_lock guard(completed_elsewhere_lock_);
    released.swap(completed_elsewhere_);
}

void CAsynFrame::on_timeout() {
    operation_map released; // outside the lock
    const std::scoped_lock guard(completed_elsewhere_lock_);
    for (auto next = completed_elsewhere_.begin(); next != completed_elsewhere_.end();) {
        const auto held = next++;
        held->second->AddRef();
        const bool is_last_reference = held->second->Release() == 1;
        if (is_last_reference) released.insert(completed_elsewhere_.extract(held));
    }
}

HRESULT CAsynFrame::SetTimer(IAsynTimerEvents* sink, std::uint32_t id, std::uint32_t ms, bool repeat) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    return catch_bad_alloc([&] { return timers_.set(sink, id, ms, repeat); });
}

HRESULT CAsynFrame::KillTimer(IAsynTimerEvents* sink, std::uint32_t id) {
    return in_frame_thread() ? timers_.kill(sink, id) : E_ACCESSDENIED;
}

HRESULT CAsynFrame::KillTimers(IAsynTimerEvents* sink) {
    return in_frame_thread() ? timers_.kill_all(sink) : E_ACCESSDENIED;
}

HRESULT CAsynFrame::RegisterMessageSink(IAsynMessageEvents* sink) {
    return catch_bad_alloc([&] { return messages_.register_sink(sink); });
}

HRESULT CAsynFrame::UnregisterMessageSink(IAsynMessageEvents* sink) {
    return catch_bad_alloc([&] { return messages_.unregister_sink(sink); });
}

HRESULT CAsynFrame::PostMessage(IAsynMessageEvents* sink, std::uint32_t type, std::intptr_t object,
                                std::intptr_t argument) {
    return catch_bad_alloc([&] { return messages_.post({sink, type, object, argument}); });
}

HRESULT CAsynFrame::SendMessage(IAsynMessageEvents* sink, std::uint32_t type, std::intptr_t object,
                                std::intptr_t argument) {
    return catch_bad_alloc([&] { return messages_.send({sink, type, object, argument}); });
}

HRESULT CAsynFrame::CancelMessages(IAsynMessageEvents* sink) {
    return catch_bad_alloc([&] { return messages_.cancel(sink); });
}

com_ptr<CAsynIoOperation> CAsynFrame::create_operation(IAsynIoOperationEvents* sink) {
    return platform::make_object<CAsynIoOperation>(engine_.io_manager, operations_, sink);
}

HRESULT CAsynFrame::CreateAsynIoOperation(IAsynIoOperationEvents* sink, IAsynIoOperation** out) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!sink || !out) return E_INVALIDARG;
    return catch_bad_alloc([&] { *out = create_operation(sink).detach(); });
}

HRESULT CAsynFrame::CreateScatterOperation(IAsynIoOperationEvents* sink, IAsynFileScatterOperation** out) {
    if (!sink || !out) return E_INVALIDARG;
    return catch_bad_alloc([&] { *out = create_operation(sink).detach(); });
}

HRESULT CAsynFrame::PostCompletion(IAsynIoOperation* operation) {
    CAsynIoOperation* const posted = CAsynIoOperation::from(operation);
    if (!posted || posted->is_busy()) return E_INVALIDARG;
    return catch_bad_alloc([&] {
        if (!in_frame_thread()) {
            const std::scoped_lock guard(completed_elsewhere_lock_);
            completed_elsewhere_.try_emplace(posted, posted);
        }
        posted->take_record().post();
        return S_OK;
    });
}

HRESULT CAsynFrame::DetachOperations(IAsynIoOperationEvents* sink) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!sink) return E_INVALIDARG;
    operations_->detach_all(sink);
    return S_OK;
}

template <class Device, class Interface, class Engine>
HRESULT CAsynFrame::create_device(Interface** out, Engine& engine) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!out) return E_INVALIDARG;
    return catch_bad_alloc([&] { *out = platform::make_object<Device>(engine).detach(); });
}

HRESULT CAsynFrame::CreateTcpSocket(IAsynTcpSocket** out) {
    return create_device<CAsynTcpSocket>(out, engine_);
}

HRESULT CAsynFrame::CreateTcpListener(IAsynTcpListener** out) {
    return create_device<CAsynTcpListener>(out, engine_);
}

// Like CreateUdpSocket2, this checks its argument before the thread.
HRESULT CAsynFrame::CreateTcpListener2(IAsynTcpListener2** out) {
    return out ? create_device<CAsynTcpListener>(out, engine_) : E_INVALIDARG;
}

HRESULT CAsynFrame::CreateUdpSocket(IAsynUdpSocket** out) {
    return create_device<CAsynUdpSocket>(out, engine_);
}

HRESULT CAsynFrame::CreateUdpSocket2(IAsynUdpSocket2** out) {
    return out ? create_device<CAsynUdpSocket>(out, engine_) : E_INVALIDARG;
}

HRESULT CAsynFrame::CreateIcmpSocket(IAsynIcmpSocket** out) {
    return create_device<CAsynIcmpSocket>(out, engine_);
}

HRESULT CAsynFrame::CreateDns(IAsynDns** out) {
    return create_device<CAsynDns>(out, engine_.io_manager);
}

HRESULT CAsynFrame::CreateFile(IAsynFile** out) {
    return create_device<CAsynFile>(out, engine_);
}

HRESULT CAsynFrame::CreateFileWithSize(IAsynIoOperation* operation, std::uint32_t size_low,
                                       std::uint32_t size_high, std::uint32_t path_length, const char* path) {
    return create_with_size(engine_, request_type::create_file, operation, size_low, size_high, path_length,
                            path);
}

HRESULT CAsynFrame::CreateFileWithSizeChecked(IAsynIoOperation* operation, std::uint32_t size_low,
                                              std::uint32_t size_high, std::uint32_t path_length,
                                              const char* path) {
    return create_with_size(engine_, request_type::resize_file, operation, size_low, size_high, path_length,
                            path);
}

HRESULT CAsynFrame::CreateProxyTcpSocket(IAsynTcpSocket* reference, std::uint32_t proxy_type,
                                         socks5_proxy proxy, IAsynProxyTcpSocket** out) {
    if (proxy_type != plugin_support::SOCKS5_PROXY) return E_NOTIMPL;
    if (!in_frame_thread() || !com_ptr(reference).as<IAsynPlainTcpSocket>()) return E_UNEXPECTED;
    if (!out) return E_INVALIDARG;
    return catch_bad_alloc(
        [&] { *out = platform::make_object<CAsynSock5TcpSocket>(engine_, copy_of(proxy)).detach(); });
}

HRESULT CAsynFrame::CreateSSLSocket(IAsynTcpSocket* inner, IAsynSSLSocket** out) {
    if (!inner || !out) return E_INVALIDARG;
    return catch_bad_alloc([&] { *out = platform::make_object<CAsynSSLSocket>(this, tls_, inner).detach(); });
}

HRESULT CAsynFrame::CreateSock5TcpListener(socks5_proxy proxy, tagSTRING target_host,
                                           std::uint16_t target_port, IAsynTcpListener** out) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!out) return E_INVALIDARG;
    return catch_bad_alloc([&] {
        const socks_address target{std::string(target_host.view()), target_port};
        *out = platform::make_object<CAsynSock5TcpListener>(engine_, copy_of(proxy), target).detach();
    });
}

HRESULT CAsynFrame::CreateSock5UdpSocket(socks5_proxy proxy, IAsynUdpSocket2** out) {
    if (!out) return E_INVALIDARG;
    if (!in_frame_thread()) return E_ACCESSDENIED;
    return catch_bad_alloc(
        [&] { *out = platform::make_object<CAsynSock5UdpSocket>(*this, engine_, copy_of(proxy)).detach(); });
}

HRESULT CAsynFrame::VerifyProxy(proxy_record* proxy, std::intptr_t event, std::uint32_t* result) {
    if (in_frame_thread()) return E_ACCESSDENIED;
    if (!proxy || event == 0 || !result) return E_INVALIDARG;
    return catch_bad_alloc([&] { return proxy_tester_.verify(*proxy, platform::handle{event}, *result); });
}

HRESULT CAsynFrame::SetMaxSynCount(std::uint32_t count) {
    if (count == 0) return E_INVALIDARG;
    engine_.connects->set_max_syn_count(count);
    return S_OK;
}

HRESULT CAsynFrame::GetMaxSynCount(std::uint32_t* count) {
    return copy_out(count, engine_.connects->get_max_syn_count());
}

HRESULT CAsynFrame::GetSynCount(std::uint32_t* count) {
    return copy_out(count, engine_.connects->get_syn_count());
}

HRESULT CAsynFrame::SetMaxConnection(std::uint32_t count) {
    if (count == 0) return E_INVALIDARG;
    engine_.connects->set_max_connection(count);
    return S_OK;
}

HRESULT CAsynFrame::GetMaxConnection(std::uint32_t* count) {
    return copy_out(count, engine_.connects->get_max_connection());
}

HRESULT CAsynFrame::GetConnectionCount(std::uint32_t* count) {
    return copy_out(count, engine_.connects->get_connection_count());
}

HRESULT CAsynFrame::CreateSpeedLimit(ISpeedLimit** out) {
    return catch_bad_alloc([&] { *out = platform::make_object<CSpeedLimit>().detach(); });
}

HRESULT CAsynFrame::CreateSpeedLimitSocket(IAsynTcpSocket* inner, ISpeedLimit* read, ISpeedLimit* write,
                                           IAsynTcpSocket** out) {
    if (!inner || !out) return E_INVALIDARG;
    return catch_bad_alloc(
        [&] { *out = platform::make_object<CAsynSpeedLimitSocket>(this, inner, read, write).detach(); });
}

HRESULT CAsynFrame::GetSlipSize(std::uint32_t* size) {
    *size = static_cast<std::uint32_t>(slip_size());
    return S_OK;
}

HRESULT CAsynFrame::AllocSlip(void** slip) {
    *slip = slip_alloc();
    return *slip ? S_OK : E_FAIL;
}

HRESULT CAsynFrame::FreeSlip(void* slip) {
    slip_free(slip);
    return S_OK;
}

HRESULT CAsynFrame::AllocBlock(std::uint32_t, void**) {
    fail_as_obsolete("AllocBlock", 1115);
}

HRESULT CAsynFrame::FreeBlock(void*) {
    fail_as_obsolete("FreeBlock", 1124);
}

} // namespace framework
