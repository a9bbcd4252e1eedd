#include "download/tracker_agent/service/back_agent.h"

#include "download/tracker_agent/senders/command_sender.h"
#include "download/tracker_agent/transport/agent_proxy.h"
#include "interfaces/frame/proxy_record.h"
#include "plugin_support/base/exceptions.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"
#include "plugin_support/transport/no_server.h"
#include "plugin_support/url/proxy_choice.h"

#include <algorithm>
#include <cstring>

namespace corvale {
namespace {

using plugin_support::module_setting;

constexpr std::uint32_t agent_version = 101;

// Media files, archives and programs.
constexpr std::string_view listed_extensions[] = {
    "asf", "avi", "mp3", "mpeg", "mpga", "rm",  "rmvb", "wma", "wmp", "wmv", "gz",
    "ra",  "rar", "tar", "zip",  "arj",  "cab", "msi",  "exe", "iso", "pdf", "tdu",
    "bin", "lzh", "swf", "chm",  "flv",  "mov", "gif",  "mpq", "csf", "mpg", "zup",
};

// The record's lengths are not read, because not every caller sets them.
std::string terminated_text(const fixed_text<256>& text) {
    return std::string(text.data, strnlen(text.data, sizeof text.data));
}

// Returns the proxy that the user has chosen last, in this run or an earlier one. The sync engine passes it
// on too, but only once it is loaded, and others may send reports before.
plugin_support::proxy_info saved_proxy() {
    const std::string setting = module_setting.get_string("env", "proxy_info", "");
    const std::string text = plugin_support::module_stat_data.get_string("env", "proxy_info", setting);
    return plugin_support::proxy_choice::from_text(text).proxy;
}

} // namespace

CBackAgent::CBackAgent() {
    module_proxy.set(saved_proxy());
}

void CBackAgent::uninit() {
    statistics_sender_ = nullptr;
    CCommandSender::shut_down_all();
}

HRESULT CBackAgent::SetProxy(const proxy_record* proxy) {
    if (!proxy) return S_OK;
    return platform::catch_bad_alloc([&] {
        module_proxy.set({proxy->type, terminated_text(proxy->host), static_cast<std::uint16_t>(proxy->port),
                          terminated_text(proxy->user), terminated_text(proxy->password)});
    });
}

HRESULT CBackAgent::GetVersion(std::uint32_t* version) {
    if (!version) return E_INVALIDARG;
    *version = agent_version;
    return S_OK;
}

HRESULT CBackAgent::CreateCommandSender(std::int32_t kind, std::uint32_t host_length, const char* host,
                                        std::uint32_t port, ICommandSender** sender) {
    if (!sender) return E_POINTER;
    if (kind != whole_packets && kind != tracker && kind != seed && kind != seed_datagrams) return E_FAIL;
    if (!plugin_support::module_frame) return E_FAIL; // the agent was unloaded
    try {
        const server_address server{std::string(host, host_length), static_cast<std::uint16_t>(port)};
        return platform::make_object<CCommandSender>(static_cast<sender_kind>(kind), server)
            ->QueryInterface(ICommandSender::iid, reinterpret_cast<void**>(sender));
    } catch (const std::exception&) {
        return E_FAIL;
    }
}

HRESULT CBackAgent::GetStatisticsSender(ICommandSender** sender) {
    if (!sender) return E_POINTER;
    if (!statistics_sender_) {
        if (!module_setting) return E_FAIL;
        const std::string host =
            module_setting.get_string("server", "stat_server", plugin_support::no_stat_server);
        const auto port = static_cast<std::uint32_t>(module_setting.get_int("server", "stat_port", 80));
        const HRESULT created = CreateCommandSender(tracker, static_cast<std::uint32_t>(host.size()),
                                                    host.data(), port, statistics_sender_.out());
        if (failed(created)) return created;
        statistics_sender_->Open();
    }
    *sender = com_ptr<ICommandSender>(statistics_sender_).detach();
    return S_OK;
}

HRESULT CBackAgent::IsListedExtension(std::uint32_t length, const char* extension) {
    return std::ranges::find(listed_extensions, std::string_view(extension, length)) !=
                   std::ranges::end(listed_extensions)
               ? 1
               : 0;
}

} // namespace corvale
