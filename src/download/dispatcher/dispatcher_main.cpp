/*
 * Connects the host to the library: CreateTaskDispatcher hands out a new bridge on each call, and
 * changed settings become calls on the global dispatcher. Work that needs that singleton goes
 * through with_global, which holds lock_ for the whole action. shut_down takes the same lock, so
 * it cannot destroy the singletons under an action running on another thread. The name and the
 * statistics need no singleton and stay available after shut_down.
 */
#include "download/dispatcher/dispatcher_main.h"

#include "download/dispatcher/bridge/dispatcher_bridge_imp.h"
#include "download/dispatcher/global/global_dispatcher.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/zu_data.h"

namespace wendle {

using plugin_support::scoped_lock;

// Creates the singletons here, so that later calls, which may come from other threads, find them
// instead of creating them.
CDispatcherMain::CDispatcherMain() {
    total_download_bytes = 0;
    dispatch_config::instance();
    global_dispatcher::instance();
}

void CDispatcherMain::shut_down() {
    const scoped_lock guard(lock_);
    running_ = false;
    // Stopping the bridges has to come first, because global_dispatcher::destroy_instance asserts
    // that no task is registered any more.
    dispatcher_bridge_imp::stop_all();
    global_dispatcher::destroy_instance();
    dispatch_config::destroy_instance();
}

void* CDispatcherMain::find_other_interface(const guid& id) {
    return id == IDownloadDispatcher::iid ? static_cast<IDownloadDispatcher*>(this) : nullptr;
}

template <class Action>
HRESULT CDispatcherMain::with_global(Action action) {
    const scoped_lock guard(lock_);
    // instance() creates a missing dispatcher, so without this test a call after shut_down would
    // bring a new one to life, with its timer.
    if (!running_) return E_UNEXPECTED;
    return platform::catch_bad_alloc([&] { return action(global_dispatcher::instance()); });
}

HRESULT CDispatcherMain::CreateTaskDispatcher(IErrorCorrect* error_correct,
                                              IPriorityRangesGetter* priority_ranges,
                                              IUndownloadRangesGetter* undownload_ranges,
                                              ITaskInfoForDispatcher* task_info, IDispatcherBridge** bridge) {
    // The result is cleared before the other arguments are checked, so a caller sees null after
    // every failure but this one.
    if (!bridge) return E_POINTER;
    *bridge = nullptr;
    if (!error_correct || !priority_ranges || !undownload_ranges || !task_info) return E_INVALIDARG;
    return with_global([&](global_dispatcher&) {
        // Bridges are created on the frame thread only; a call from elsewhere gets E_ACCESSDENIED
        // and a null bridge.
        if (plugin_support::module_frame->IsInAsynFrameThread() != S_OK) return E_ACCESSDENIED;
        *bridge = platform::make_object<dispatcher_bridge_imp>(error_correct, priority_ranges,
                                                               undownload_ranges, *task_info)
                      .detach();
        return S_OK;
    });
}

HRESULT CDispatcherMain::GetTotalDownloadSpeed(std::int32_t* bytes_per_second) {
    if (!bytes_per_second) return E_POINTER;
    return with_global(
        [&](global_dispatcher& global) { *bytes_per_second = global.get_total_download_speed(); });
}

HRESULT CDispatcherMain::SetGlobalConnectionLimit(std::int32_t limit) {
    // The conversion to unsigned turns -1 into 4294967295, which is connection_limits::unlimited,
    // while 0 ends up as 1.
    return with_global(
        [&](global_dispatcher& global) { global.limits().set_global_connection_limit(limit); });
}

HRESULT CDispatcherMain::SetSynConnectionLimit(std::int32_t limit) {
    return with_global([&](global_dispatcher& global) { global.limits().set_syn_connection_limit(limit); });
}

HRESULT CDispatcherMain::SetGlobalTcpConnectionLimit(std::int32_t limit) {
    return with_global(
        [&](global_dispatcher& global) { global.limits().set_global_tcp_connection_limit(limit); });
}

HRESULT CDispatcherMain::SetGlobalUdtConnectionLimit(std::int32_t limit) {
    return with_global(
        [&](global_dispatcher& global) { global.limits().set_global_udt_connection_limit(limit); });
}

HRESULT CDispatcherMain::GetName(IStringSetter* name) {
    return name ? plugin_support::return_string("down_dispatcher", name) : E_POINTER;
}

HRESULT CDispatcherMain::GetData(IZuData** record) {
    if (!record) return E_POINTER;
    plugin_support::zu_data data;
    data.set_value("total_download_bytes", static_cast<std::int64_t>(total_download_bytes));
    *record = com_ptr<IZuData>(data.get()).detach();
    return *record ? S_OK : E_FAIL;
}

HRESULT CDispatcherMain::OnInt64Changed(tagSTRING section, tagSTRING key, std::int64_t before,
                                        std::int64_t now) {
    return OnIntChanged(section, key, static_cast<std::int32_t>(before), static_cast<std::int32_t>(now));
}

// Acts on the section "env" alone and answers S_OK for others. The four connection limits return
// early because their setters enter with_global themselves. Other names enter it here, so even an
// unknown one yields E_UNEXPECTED after shut_down.
HRESULT CDispatcherMain::OnIntChanged(tagSTRING section, tagSTRING key, std::int32_t, std::int32_t now) {
    if (section.view() != "env") return S_OK;
    const std::string_view name = key.view();
    if (name == "user_global_connection_limit") return SetGlobalConnectionLimit(now);
    if (name == "user_syn_connection_limit") return SetSynConnectionLimit(now);
    if (name == "user_global_tcp_connection_limit") return SetGlobalTcpConnectionLimit(now);
    if (name == "user_global_udt_connection_limit") return SetGlobalUdtConnectionLimit(now);
    return with_global([&](global_dispatcher& global) {
        if (name == "user_download_speed_limit") global.set_download_speed_limit(now);
        if (name == "enable_connection_optimization") global.set_connection_optimization(now);
    });
}

} // namespace wendle
