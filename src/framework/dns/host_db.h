#pragma once

#include "framework/dns/dns_request.h"

#include <map>
#include <optional>

namespace framework {

// What outlives the look-ups. The last addresses of the service's own hosts are kept in "host_db.dat", and
// serve when such a host cannot be resolved. That file can also demand that a host that failed fails again
// for a while, without anybody being asked.
class host_db {
public:
    bool recently_failed(const std::string& host) const;

    // Looks at the end of every look-up. Returns how it really ends, and with which addresses.
    dns_result apply(const std::string& host, dns_result result, std::vector<std::string>& addresses);

private:
    dns_result apply_domain_succ(const std::string& host, dns_result result,
                                 std::vector<std::string>& addresses);
    void record_failure(const std::string& host);

    std::map<std::string, std::string> saved_;  // what the file is known to hold of the service's own hosts
    std::optional<std::uint32_t> failure_time_; // for which a failure counts; 0 when no file demands it
    std::map<std::string, std::uint64_t> failed_until_;
};

} // namespace framework
