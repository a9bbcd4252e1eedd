#pragma once

#include "support/scratch_folder.h"

#include <cstdint>
#include <cstdio>

// The service of tests/service, with an empty folder, for as long as this object lives.
class storage_service {
public:
    explicit storage_service(const std::string& options = {});
    storage_service(const storage_service&) = delete;
    storage_service& operator=(const storage_service&) = delete;
    ~storage_service();

    std::uint16_t port() const { return port_; }
    std::uint16_t udp_port() const { return udp_port_; }
    std::string complaints() const; // what clients sent wrongly

private:
    scratch_folder folder_;
    std::FILE* output_;
    int process_ = 0;
    std::uint16_t port_ = 0;
    std::uint16_t udp_port_ = 0;
};
