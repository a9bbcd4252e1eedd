#pragma once

#include "framework/dns/dns_message.h"

#include <map>

namespace framework {

// The DNS cache: the addresses that servers returned for names, each kept for its TTL.
class dns_local_repository {
public:
    // Caches the addresses with a non-zero TTL; if there are any, they replace the name's earlier ones.
    void store(const std::string& name, std::span<const rrecord> addresses);
    std::vector<std::string> lookup(const std::string& name);
    void clear() { names_.clear(); }

private:
    struct entry {
        std::string address;
        std::uint64_t stale_at; // tick
    };

    std::map<std::string, std::vector<entry>> names_;
};

} // namespace framework
