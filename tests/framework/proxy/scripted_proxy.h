// A SOCKS5 proxy that the test plays itself, message by message.
#pragma once

#include "framework/plain_peer.h"
#include "framework/request.h"
#include "interfaces/frame/asyn_proxy_tcp_socket.h"
#include "interfaces/frame/asyn_udp_socket.h"
#include "interfaces/frame/layer_errors.h"
#include "interfaces/host/download_lib_utility.h"
#include "plugin_support/com/string_ex.h"

#include <vector>

namespace framework {

using namespace std::string_literals;

// What the client has to send, and the proxy's reply to it.
struct socks_exchange {
    std::string expected;
    std::string reply;
};

inline const socks_exchange without_login{"\5\1\0"s, "\5\0"s};
inline const std::string granted = "\5\0\0\1\x7F\0\0\1\x04\x38"s; // at 127.0.0.1, port 1080

// Returns a port as it travels.
inline std::string port_bytes(std::uint16_t port) {
    return {static_cast<char>(port >> 8), static_cast<char>(port)};
}

// Returns the address of a proxy on this machine. It refers to the texts.
inline socks5_proxy proxy_at(std::uint16_t port, std::string_view user = "", std::string_view password = "") {
    using plugin_support::STRING_EX;
    return {STRING_EX("127.0.0.1"), port, STRING_EX(user), STRING_EX(password)};
}

inline com_ptr<IAsynProxyTcpSocket> make_socks_socket(started_frame& started, socks5_proxy proxy) {
    com_ptr<IAsynProxyTcpSocket> made;
    started.run([&] {
        com_ptr<IAsynTcpSocket> plain;
        started.frame->CreateTcpSocket(plain.out());
        EXPECT_EQ(started.frame->CreateProxyTcpSocket(plain.get(), 1, proxy, made.out()), S_OK);
    });
    return made;
}

inline com_ptr<IAsynUdpSocket2> make_socks_udp_socket(started_frame& started, socks5_proxy proxy) {
    com_ptr<IAsynUdpSocket2> made;
    started.run([&] { EXPECT_EQ(started.frame->CreateSock5UdpSocket(proxy, made.out()), S_OK); });
    return made;
}

// Returns the record for VerifyProxy of a proxy on this machine.
inline proxy_record local_proxy(std::int32_t type, std::uint16_t port, std::string_view user = "",
                                std::string_view password = "") {
    const auto fixed = [](std::string_view text) {
        fixed_text<256> made{};
        made.length = text.copy(made.data, sizeof made.data);
        return made;
    };
    return {type, fixed("127.0.0.1"), port, fixed(user), fixed(password)};
}

class scripted_proxy : public plain_listener {
public:
    // Accepts a client and goes through the script with it. Returns the connection.
    plain_socket serve(const std::vector<socks_exchange>& script) const {
        plain_socket client = accept();
        for (const auto& [expected, reply] : script) {
            EXPECT_EQ(client.receive(expected.size()), expected);
            client.send(reply);
        }
        return client;
    }
};

} // namespace framework
