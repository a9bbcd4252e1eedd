#pragma once

#include "framework/plain_peer.h"
#include "support/running_program.h"
#include "support/scratch_folder.h"

#include <optional>

struct nginx_options {
    std::string certificate; // a file with certificate and key; empty for plain HTTP
    std::string directives;  // more lines for the server block
    std::string protocols = "TLSv1.2 TLSv1.3";
    std::string http_directives; // more lines for the http block, such as a zone
    std::string address = "127.0.0.1";
};

// nginx on a free port of a loopback address, serving a folder of its own for as long as the object lives.
class nginx_server {
public:
    explicit nginx_server(const nginx_options& options = {});
    ~nginx_server();

    std::uint16_t port() const { return place_.port(); }
    const scratch_folder& files() const { return files_; } // what it serves
    std::string url(std::string_view name) const { return root_url_ + std::string(name); }
    // Returns a line "STATUS PATH RANGE BYTES_SENT" for each request that has ended.
    std::string access_log() const { return content_on_disk(own_.native() / "access.log"); }

    // Kill it, and start it again on the same port and files.
    void kill();
    void start();

private:
    void write_configuration(const nginx_options& options) const;

    scratch_folder files_;
    scratch_folder own_; // its configuration and temporary files
    framework::reserved_port place_;
    const std::string root_url_;
    std::optional<running_program> program_;
};
