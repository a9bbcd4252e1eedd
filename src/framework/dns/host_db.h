#pragma once

#include "framework/dns/dns_request.h"

#include <map>
#include <mutex>

namespace framework {

// The content of "host_db.dat". It keeps the last addresses of the service's own hosts, which are used when
// such a host cannot be resolved, and it can turn on a cache of failed look-ups.
//
// Only synchronize() touches the disk, and it holds no lock meanwhile; the rest may be called on any thread.
class host_db {
public:
    // Reads the file at the first call, and writes the addresses that have changed. One thread calls this.
    void synchronize();
    bool has_unsaved() const;

    bool recently_failed(const std::string& host) const;

    // Records the end of a look-up. Returns its final result: a failure becomes a success, with `addresses`
    // filled, when the host has saved ones.
    dns_result apply(const std::string& host, dns_result result, std::vector<std::string>& addresses);

private:
    using address_map = std::map<std::string, std::string>; // lower-case host to "address|address|"

    void load();
    dns_result apply_domain_succ(const std::string& host, dns_result result,
                                 std::vector<std::string>& addresses);
    void record_failure(const std::string& host);

    bool loaded_ = false;

    mutable std::mutex lock_; // guards the members below
    address_map addresses_;
    address_map unsaved_;
    std::uint32_t failure_cache_ms_ = 0; // 0 when failures are not cached
    std::map<std::string, std::uint64_t> failed_until_;
};

} // namespace framework
