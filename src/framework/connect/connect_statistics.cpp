#include "framework/connect/connect_statistics.h"

namespace framework {

void connect_statistics::save(const plugin_support::stat_data& store) const {
    request_time_.save(store, "request_time_average");
    connect_time_.save(store, "connect_time_average");
    lookup_time_.save(store, "dns_time_average");
}

void connect_statistics::average::save(const plugin_support::stat_data& store, const char* name) const {
    if (count == 0) return;
    const auto now = static_cast<std::int64_t>(total / count);
    store.set_int64("connect_manager_once", name, now);
    const std::int64_t before = store.get_int64("connect_manager", name, 0);
    store.set_int64("connect_manager", name, before ? (before + now) / 2 : now);
}

} // namespace framework
