#include "download/tasks/records/resource_setting.h"

#include "plugin_support/host_access/setting.h"

#include <stdexcept>
#include <utility>

namespace ferrant {
namespace {

using plugin_support::module_setting;
using plugin_support::scoped_lock;

template <class Table>
auto& slot(Table& table, int index) {
    if (index < 0 || std::cmp_greater_equal(index, table.size()))
        throw std::logic_error("resource_setting array index overflow");
    return table[static_cast<std::size_t>(index)];
}

} // namespace

resource_setting::resource_setting(plugin_support::mutex& lock) : lock_(lock) {
    const std::int32_t step_count = module_setting.get_int("socket_buffer", "time_step_count", 4);
    retries_.fill({.count = 36, .wait_seconds = 5, .step_count = step_count});
    retries_[peer_class] = {.count = module_setting.get_int("p2p", "retry_times", 9),
                            .wait_seconds = module_setting.get_int("p2p", "wait_seconds", 20),
                            .step_count = module_setting.get_int("p2p", "step_count", step_count)};
}

plugin_support::proxy_info resource_setting::get(int protocol) const {
    const scoped_lock guard(lock_);
    return slot(proxies_, protocol);
}

void resource_setting::set(int protocol, plugin_support::proxy_info proxy) {
    const scoped_lock guard(lock_);
    slot(proxies_, protocol) = std::move(proxy);
}

HRESULT resource_setting::set_record(std::uint32_t protocol, const proxy_record* proxy) {
    if (!proxy) return E_FAIL;
    const auto given = plugin_support::proxy_info::from_record(*proxy);
    if (!given || protocol > plugin_support::protocol_other) return E_INVALIDARG;
    set(static_cast<int>(protocol), *given);
    return S_OK;
}

retry_limits resource_setting::get_retries(int source_class) const {
    const scoped_lock guard(lock_);
    return slot(retries_, source_class);
}

void resource_setting::set_retries(int source_class, std::int32_t count, std::int32_t wait_seconds) {
    const scoped_lock guard(lock_);
    retry_limits& retries = slot(retries_, source_class);
    retries.count = count;
    retries.wait_seconds = wait_seconds;
}

} // namespace ferrant
