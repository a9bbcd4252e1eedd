#pragma once

#include "support/running_program.h"
#include "support/scratch_folder.h"

#include <cstdint>

// `openssl s_server` on a free port of 127.0.0.1. It serves one connection at a time, sends what is typed
// and prints what it receives.
class openssl_server {
public:
    // `certificate` is a file with certificate and key; `options` are further arguments.
    explicit openssl_server(const std::string& certificate, const std::string& options = {});

    std::uint16_t port() const { return port_; }

    // Types a line. Some are commands: "q" cuts the connection, "K" updates the keys, "r" renegotiates.
    void type(std::string_view line) { keyboard_ << line << std::endl; }

    // Returns the next printed line that contains the text, or an empty one if the server has ended.
    std::string find_line(std::string_view text) { return program_.find_line(text); }

private:
    scratch_folder folder_;
    std::fstream keyboard_; // a named pipe
    running_program program_;
    std::uint16_t port_ = 0;
};
