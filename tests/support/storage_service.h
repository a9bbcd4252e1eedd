#pragma once

#include "support/running_program.h"
#include "support/scratch_folder.h"

#include <cstdint>

// Runs the storage service on an empty folder, for the lifetime of this object.
class storage_service {
public:
    explicit storage_service(const std::string& options = {});

    std::uint16_t port() const { return port_; }
    std::uint16_t udp_port() const { return udp_port_; }
    std::string protocol_errors() const; // the protocol errors that it has logged

private:
    scratch_folder folder_;
    running_program program_;
    std::uint16_t port_ = 0;
    std::uint16_t udp_port_ = 0;
};
