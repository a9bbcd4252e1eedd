#include "framework/dns/host_db.h"

#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/settings/profile.h"
#include "platform/text/text.h"
#include "platform/threads/clock.h"
#include "plugin_support/files/folders.h"
#include "plugin_support/text/text_tools.h"

#include <algorithm>
#include <utility>

namespace framework {
namespace {

constexpr std::string_view service_domain = ".norvek.example";

std::string file_path() {
    return plugin_support::get_app_data_dir(true, true) + "host_db.dat";
}

} // namespace

void host_db::synchronize() {
    if (!std::exchange(loaded_, true)) load();
    address_map changes;
    {
        const std::scoped_lock guard(lock_);
        changes.swap(unsaved_);
    }
    for (const auto& [host, value] : changes)
        if (!platform::write_profile(file_path(), "domain_succ", host, value))
            platform::write_debug_text("host_db.dat cannot be written: error " +
                                       std::to_string(platform::last_error()));
}

void host_db::load() {
    const std::string path = file_path();
    address_map saved;
    for (const std::string& line : platform::profile_section(path, "domain_succ"))
        if (const std::size_t equals = line.find('='); equals != line.npos)
            saved.try_emplace(platform::to_lower(line.substr(0, equals)), line.substr(equals + 1));
    const bool cache_failures = platform::read_profile_int(path, "domain_fail", "enable", 0) != 0;
    const std::int32_t timeout = platform::read_profile_int(path, "domain_fail", "cache_timeout", 20000);

    const std::scoped_lock guard(lock_);
    addresses_.merge(saved); // what was resolved meanwhile is newer, and stays
    failure_cache_ms_ = cache_failures ? std::max(timeout, 0) : 0;
}

bool host_db::has_unsaved() const {
    const std::scoped_lock guard(lock_);
    return !unsaved_.empty();
}

bool host_db::recently_failed(const std::string& host) const {
    const std::scoped_lock guard(lock_);
    const auto failed = failed_until_.find(host);
    return failed != failed_until_.end() && platform::tick64() < failed->second;
}

dns_result host_db::apply(const std::string& host, dns_result result, std::vector<std::string>& addresses) {
    const std::scoped_lock guard(lock_);
    if (host.ends_with(service_domain))
        result = apply_domain_succ(platform::to_lower(host), result, addresses);
    if (result != dns_result::resolved && result != dns_result::failed_recently) record_failure(host);
    return result;
}

dns_result host_db::apply_domain_succ(const std::string& host, dns_result result,
                                      std::vector<std::string>& addresses) {
    if (result == dns_result::resolved) {
        std::string value;
        for (const std::string& address : addresses) value += address + '|';
        if (std::exchange(addresses_[host], value) != value) unsaved_[host] = value;
        return result;
    }
    if (const auto known = addresses_.find(host); known != addresses_.end())
        plugin_support::split_string(known->second, '|', addresses);
    return addresses.empty() ? result : dns_result::resolved;
}

void host_db::record_failure(const std::string& host) {
    if (failure_cache_ms_ != 0) failed_until_[host] = platform::tick64() + failure_cache_ms_;
}

} // namespace framework
