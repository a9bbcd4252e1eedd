#include "framework/dns/host_db.h"

#include "platform/settings/profile.h"
#include "platform/threads/clock.h"
#include "plugin_support/files/folders.h"
#include "plugin_support/text/text_tools.h"

namespace framework {
namespace {

constexpr std::string_view service_domain = ".norvek.example";

std::string file_path() {
    return plugin_support::get_app_data_dir(true, true) + "host_db.dat";
}

} // namespace

bool host_db::recently_failed(const std::string& host) const {
    const auto failed = failed_until_.find(host);
    return failed != failed_until_.end() && platform::tick64() < failed->second;
}

dns_result host_db::apply(const std::string& host, dns_result result, std::vector<std::string>& addresses) {
    if (host.ends_with(service_domain)) result = apply_domain_succ(host, result, addresses);
    if (result != dns_result::resolved && result != dns_result::failed_recently) record_failure(host);
    return result;
}

dns_result host_db::apply_domain_succ(const std::string& host, dns_result result,
                                      std::vector<std::string>& addresses) {
    const auto [entry, is_new] = saved_.try_emplace(host);
    std::string& saved = entry->second;
    if (is_new) saved = platform::read_profile(file_path(), "domain_succ", host).value_or("");
    if (result == dns_result::resolved) {
        std::string value;
        for (const std::string& address : addresses) value += address + '|';
        if (value != saved && platform::write_profile(file_path(), "domain_succ", host, value)) saved = value;
        return result;
    }
    plugin_support::split_string(saved, '|', addresses);
    return addresses.empty() ? result : dns_result::resolved;
}

void host_db::record_failure(const std::string& host) {
    if (!failure_time_) {
        const std::string path = file_path();
        const bool demanded = platform::read_profile_int(path, "domain_fail", "enable", 0) != 0;
        const std::int32_t time = platform::read_profile_int(path, "domain_fail", "cache_timeout", 20000);
        failure_time_ = demanded ? std::max(time, 0) : 0;
    }
    if (*failure_time_ != 0) failed_until_[host] = platform::tick64() + *failure_time_;
}

} // namespace framework
