#pragma once

#include "platform/net/host_lookup.h"
#include "platform/net/network.h"

namespace framework {

// Replaces the machine's resolv.conf, hosts file and resolver for its lifetime: the name service finds only
// what a test gives it.
class own_names {
public:
    explicit own_names(const char* resolv_conf = "", const char* hosts_file = "") {
        platform::replace_resolv_conf(resolv_conf);
        platform::replace_hosts_file(hosts_file);
        platform::replace_host_lookup([](const std::string&) { return std::vector<std::string>(); });
    }
    own_names(const own_names&) = delete;
    own_names& operator=(const own_names&) = delete;
    ~own_names() {
        platform::replace_resolv_conf({});
        platform::replace_hosts_file({});
        platform::replace_host_lookup({});
    }
};

} // namespace framework
