// Real proxies, each on a free port of 127.0.0.1 for as long as its object lives. They run without
// privileges, also when root runs the tests.
#pragma once

#include "framework/plain_peer.h"
#include "support/running_program.h"
#include "support/scratch_folder.h"

#include <optional>

class proxy_server {
public:
    // The one account of the proxies that have a login.
    static constexpr const char* user = "alice";
    static constexpr const char* password = "sesame";

    std::uint16_t port() const { return place_.port(); }
    // Returns what the proxy has printed.
    std::string log() const { return content_on_disk(folder_.native() / "log"); }

protected:
    proxy_server() = default;

    // Runs the command with the configuration as its standard input. Returns once the port is open.
    void start(const std::string& command, const std::string& configuration = {});

private:
    scratch_folder folder_;
    framework::reserved_port place_;
    std::optional<running_program> program_;
};

// SOCKS5 without a login: CONNECT, BIND and the UDP relay, to loopback only.
class dante_server : public proxy_server {
public:
    static bool is_installed();

    dante_server();
};

// SOCKS5 with a login: CONNECT only.
class microsocks_server : public proxy_server {
public:
    microsocks_server();
};

// An HTTP proxy that answers 407 without the right credentials. With them it answers 403, or forwards
// requests and tunnels to loopback addresses. Its log holds the heads of all requests.
class squid_server : public proxy_server {
public:
    enum class forwards { nothing, to_loopback };

    explicit squid_server(forwards mode = forwards::nothing);
};

// Accepts TLS and passes the bytes on to a port of 127.0.0.1.
class stunnel_server : public proxy_server {
public:
    // `certificate` is a file with certificate and key.
    stunnel_server(const std::string& certificate, std::uint16_t target_port);
};
