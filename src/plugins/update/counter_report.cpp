#include "plugins/update/counter_report.h"

#include "platform/process/module.h"

namespace quorel {

void report_counters(const settings_file& settings, const std::string& peer_id) {
    const auto [queries, descriptions, packages, successes] = settings.read_counters();
    const bool has_any = queries != 0 || descriptions != 0 || packages != 0 || successes != 0;
    if (!has_any || successes >= 1 || settings.needs_install()) return;
    settings.clear_counters();
    const platform::unique_handle library = platform::load_library("Quessel.dll");
    if (!library) return;

    const std::string report =
        "require_count=" + std::to_string(queries) + "&get_info_count=" + std::to_string(descriptions) +
        "&get_package_count=" + std::to_string(packages) + "&success_count=" + std::to_string(successes);
    using platform::find_function;
    if (const auto init = find_function<void()>(library.get(), "init")) init();
    if (const auto set_mode =
            find_function<void(int, const char*, const char*)>(library.get(), "set_rpt_mode"))
        set_mode(1, peer_id.c_str(), settings.get_application_version().c_str());
    if (const auto send = find_function<void(const char*, const char*, int)>(library.get(), "send_rpt"))
        send("upgrade_success_rate", report.c_str(), 3);
}

} // namespace quorel
