#pragma once

#include "framework/plain_peer.h"
#include "support/running_program.h"
#include "support/scratch_folder.h"

#include <optional>

struct vsftpd_options {
    std::string certificate; // a file with certificate and key; it then serves only FTPS
    std::string max_tls = "TLSv1.3";
    std::string password; // of its one user; empty for any
    std::string settings; // more lines of its configuration
    std::string address = "127.0.0.1";
};

// vsftpd on a free port of a loopback address, serving a folder of its own for as long as the object lives.
// It needs no privileges, so its one account is the anonymous one.
class vsftpd_server {
public:
    static constexpr const char* user = "ftp"; // or "anonymous"

    explicit vsftpd_server(const vsftpd_options& options = {});

    std::uint16_t port() const { return place_.port(); }
    const scratch_folder& files() const { return files_; } // what it serves
    // `login` is empty, or "user:password@".
    std::string url(std::string_view name, std::string_view login = {}) const;
    // Returns all commands and replies, and a line for each transfer and each TLS handshake.
    std::string log() const { return content_on_disk(own_.native() / "log"); }

private:
    scratch_folder files_;
    scratch_folder own_; // its configuration and log
    framework::reserved_port place_;
    const std::string scheme_;
    const std::string address_;
    std::optional<running_program> program_;
};
