#pragma once

#include "framework/plain_peer.h"
#include "support/running_program.h"
#include "support/scratch_folder.h"

struct nginx_options {
    std::string certificate; // a file with certificate and key; empty for plain HTTP
    std::string directives;  // more lines for the server block
    std::string protocols = "TLSv1.2 TLSv1.3";
};

// nginx on a free port of 127.0.0.1, serving a folder of its own for as long as the object lives.
class nginx_server {
public:
    explicit nginx_server(const nginx_options& options = {});

    std::uint16_t port() const { return place_.port(); }
    const scratch_folder& files() const { return files_; } // what it serves

private:
    std::string write_configuration(const nginx_options& options) const;

    scratch_folder files_;
    scratch_folder own_; // its configuration and temporary files
    framework::reserved_port place_;
    running_program program_;
};
