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
    limits_.fill({.first = 36, .second = 5, .step_count = step_count});
    limits_[peer_class] = {.first = module_setting.get_int("p2p", "retry_times", 9),
                           .second = module_setting.get_int("p2p", "wait_seconds", 20),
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

class_limits resource_setting::get_limits(int source_class) const {
    const scoped_lock guard(lock_);
    return slot(limits_, source_class);
}

void resource_setting::set_limits(int source_class, std::int32_t first, std::int32_t second) {
    const scoped_lock guard(lock_);
    class_limits& limits = slot(limits_, source_class);
    limits.first = first;
    limits.second = second;
}

} // namespace ferrant
