#pragma once

#include "support/running_program.h"
#include "support/scratch_folder.h"

#include <cstdint>

// The service of tests/service, with an empty folder, for as long as this object lives.
class storage_service {
public:
    explicit storage_service(const std::string& options = {});

    std::uint16_t port() const { return port_; }
    std::uint16_t udp_port() const { return udp_port_; }
    std::string protocol_errors() const; // what clients sent wrongly

private:
    scratch_folder folder_;
    running_program program_;
    std::uint16_t port_ = 0;
    std::uint16_t udp_port_ = 0;
};
