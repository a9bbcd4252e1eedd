#include "sync_engine/session/config/proxy_settings.h"

#include "interfaces/servers/back_agent.h"
#include "platform/net/network.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"
#include "plugin_support/text/text_tools.h"
#include "sync_engine/state/preferences/ini_file.h"

#include <algorithm>

namespace halvesta {
namespace {

using enum plugin_support::proxy_types;

constexpr std::string_view section = "env";
constexpr std::string_view key = "proxy_info";

std::optional<std::string_view> text_after(std::string_view mark, std::string_view text) {
    const std::size_t found = text.find(mark);
    if (found == text.npos) return std::nullopt;
    return text.substr(found + mark.size());
}

} // namespace

proxy_info proxy_settings::load(std::int32_t* use_system) const {
    const std::lock_guard guard(lock_);
    if (use_system) *use_system = chosen_.use_system;
    return in_force_;
}

void proxy_settings::apply(const proxy_info& proxy, std::int32_t use_system) {
    if (use_system == 0 && !proxy.is_valid()) return;
    {
        const std::lock_guard guard(lock_);
        chosen_ = {proxy, use_system};
        in_force_ =
            use_system != 0 ? parse_system_proxy(platform::system_proxy()).value_or(in_force_) : proxy;
        const std::string text = chosen_.to_text();
        plugin_support::module_setting.set_string(section, key, text);
        plugin_support::module_stat_data.set_string(section, key, text);
        account_settings_.write_string(key, text);
    }
    notify_back_agent();
}

// Not under the lock: the host may load the agent on the frame thread, which may be waiting for the lock.
void proxy_settings::notify_back_agent() const {
    const com_ptr<IBackAgent> agent = plugin_support::query_service<IBackAgent>();
    if (!agent) return;
    proxy_record record{};
    {
        const std::lock_guard guard(lock_);
        write_proxy_record(chosen_.proxy, record);
    }
    agent->SetProxy(&record);
}

void proxy_settings::apply_text(std::string_view text) {
    const plugin_support::proxy_choice saved = plugin_support::proxy_choice::from_text(text);
    apply(saved.proxy, saved.use_system);
}

void proxy_settings::load_saved() {
    apply_text(plugin_support::module_stat_data.get_string(section, key, ""));
}

void proxy_settings::restore_from_account() {
    apply_text(account_settings_.read_string(key, ""));
}

void proxy_settings::on_account_opened() {
    if (const std::optional<std::string> text = account_settings_.find(key)) return apply_text(*text);
    const std::lock_guard guard(lock_);
    account_settings_.write_string(key, chosen_.to_text());
}

proxy_info read_proxy_record(proxy_record record) {
    for (auto* const text : {&record.host, &record.user, &record.password})
        text->length = std::min<std::uint32_t>(text->length, sizeof text->data);
    return proxy_info::from_record(record).value();
}

void write_proxy_record(proxy_info proxy, proxy_record& record) {
    for (std::string* const text : {&proxy.host, &proxy.user, &proxy.password})
        text->resize(std::min(text->size(), sizeof record.host.data - 1));
    proxy.to_record(record);
}

std::optional<proxy_info> parse_system_proxy(std::string_view list) {
    if (list.empty()) return proxy_info();
    constexpr std::string_view marks[] = {"http=", "ftp=", "https=", "socks=", "gopher="};
    if (std::ranges::none_of(marks, [&](std::string_view mark) { return list.find(mark) != list.npos; }))
        return proxy_info::parse_address(list, HTTP_PROXY);

    std::vector<std::string> items;
    plugin_support::split_string(list, ' ', items);
    for (const std::string& item : items) {
        if (const auto address = text_after("http=", item))
            return proxy_info::parse_address(*address, HTTP_PROXY);
        if (const auto address = text_after("socks=", item)) {
            std::optional<proxy_info> proxy = proxy_info::parse_address(*address, SOCKS5_PROXY);
            if (proxy) proxy->proxy_type = SOCKS5_PROXY; // whatever its scheme
            return proxy;
        }
    }
    return std::nullopt;
}

} // namespace halvesta
