#pragma once

#include "platform/loopback.h"
#include "sync_engine/session/link/udp_scrambler.h"

#include <vector>

namespace halvesta {

enum link_command : std::uint8_t { keep_alive = 10, log_out = 11, notice_answer = 12 };

// One UDP port of a ping server, played by a test. It builds its packets by hand.
class scripted_ping_server {
public:
    struct request {
        std::uint8_t code = 0; // 0 if none came
        std::string body;
        platform::endpoint from;
    };

    explicit scripted_ping_server(const char* address = "127.0.0.1", std::uint16_t port = 0) {
        EXPECT_TRUE(platform::bind(socket_.get(), {inet_addr(address), port}));
        platform::bind_event(socket_.get(), readable_.get(), platform::socket_readable);
    }

    platform::endpoint place() const { return platform::local_endpoint(socket_.get()).value(); }

    // Returns the next request if one has arrived.
    request poll() {
        char buffer[2048];
        platform::endpoint from;
        const auto length = platform::receive_datagram(socket_.get(), buffer, sizeof buffer, from);
        if (!length) return {};
        const std::optional<std::string> packet = udp_unscramble({buffer, *length});
        if (packet.value().at(1) == keep_alive) last_keep_alive_ = packet->substr(2, 4);
        return {static_cast<std::uint8_t>(packet->at(1)), packet->substr(39), from};
    }
    // Waits for the next request with this code, and drops others.
    request receive(link_command code) {
        for (;;) {
            const request next = poll();
            if (next.code == code) return next;
            if (next.code == 0) platform::wait(readable_.get());
        }
    }

    void send(platform::endpoint to, std::string_view datagram) {
        EXPECT_TRUE(platform::send_datagram(socket_.get(), datagram.data(), datagram.size(), to));
    }

    static std::string number(std::uint32_t value, int bytes = 4) {
        std::string text;
        while (bytes-- > 0) text += static_cast<char>(value >> 8 * bytes);
        return text;
    }
    static std::string notice(std::uint32_t version) { return packet(112, number(version)); }
    static std::string answer() { return packet(110, number(0, 1)); }
    // Returns an answer to the last keep-alive received here.
    std::string redirection(std::uint32_t address, const std::vector<std::uint16_t>& ports) const {
        std::string body = '\1' + number(ntohl(address)) + number(ports.size());
        for (const std::uint16_t port : ports) body += number(port, 2);
        return packet(110, body).replace(2, 4, last_keep_alive_);
    }
    std::string redirection(platform::endpoint to) const { return redirection(to.address, {to.port}); }

private:
    static std::string packet(char code, const std::string& body) {
        return std::string{'g', code} + std::string(33, '\0') + number(body.size()) + body;
    }

    const platform::unique_handle socket_ = platform::create_udp_socket();
    const platform::unique_handle readable_ = platform::create_event(platform::reset::automatic);
    std::string last_keep_alive_ = number(0); // its sequence number
};

} // namespace halvesta
