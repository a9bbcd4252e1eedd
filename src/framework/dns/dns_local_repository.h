#pragma once

#include "framework/dns/dns_message.h"

#include <map>

namespace framework {

// The addresses that servers gave for names, each for as long as its server allowed.
class dns_local_repository {
public:
    // Addresses that may be kept replace all earlier ones of the name.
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
