#pragma once

#include "support/running_program.h"
#include "support/scratch_folder.h"

#include <cstdint>

// Runs the storage service on an empty folder, for the lifetime of this object. It serves all users of this
// machine, because some tests reach it through a proxy that has one of its own.
class storage_service {
public:
    explicit storage_service(const std::string& options = {});

    std::uint16_t port() const { return port_; }
    std::uint16_t udp_port() const { return udp_port_; }
    std::string protocol_errors() const; // the protocol errors that it has logged

    // Returns the settings that lead clients to this service, for "i18n_config.ini".
    std::string client_settings() const;
    // Uploads the files that a shell pattern names. Returns the URL that downloads the last one, in the
    // session that has uploaded them.
    std::string store_files(const std::string& native_pattern) const;
    // Replaces all fault switches. Works if the options have "--may-switch".
    void set_switches(const std::string& lines) const;

private:
    scratch_folder folder_;
    running_program program_;
    std::uint16_t port_ = 0;
    std::uint16_t udp_port_ = 0;
};
