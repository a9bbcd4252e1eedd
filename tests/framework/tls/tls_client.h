#pragma once

#include "framework/request.h"
#include "interfaces/frame/asyn_ssl_socket.h"
#include "interfaces/frame/layer_errors.h"
#include "interfaces/frame/speed_limit.h"

namespace framework {

inline constexpr outcome established{0, 0};
inline constexpr outcome stream_ended{layer_connection_ended, 0};
inline constexpr outcome aborted{layer_aborted, 0};

// A TLS socket whose calls wait for their completion.
class tls_client {
public:
    // With a limit, the encrypted bytes of both directions pass it.
    explicit tls_client(started_frame& started, ISpeedLimit* limit = nullptr) : started_(started) {
        started_.run([&] {
            com_ptr<IAsynTcpSocket> plain;
            started_.frame->CreateTcpSocket(plain.out());
            inner = plain;
            if (limit) started_.frame->CreateSpeedLimitSocket(plain.get(), limit, limit, inner.out());
            started_.frame->CreateSSLSocket(inner.get(), socket.out());
        });
    }
    ~tls_client() {
        started_.run([&] { socket = nullptr; });
    }

    HRESULT start_connect(request& connecting, std::uint16_t port, std::string_view host = "127.0.0.1") {
        const auto length = static_cast<std::uint32_t>(host.size());
        return connecting.start([&](auto* it) { return socket->Connect(it, length, host.data(), port, 0); });
    }
    outcome connect(std::uint16_t port, std::string_view host = "127.0.0.1") {
        request connecting(started_);
        EXPECT_EQ(start_connect(connecting, port, host), S_OK);
        return connecting.wait();
    }

    // Connects the inner socket, and starts the handshake for this name.
    HRESULT start_handshake(request& shaking, std::uint16_t port, std::string_view name) {
        EXPECT_EQ(shaking.run([&](auto* it) { return inner->Connect(it, 9, "127.0.0.1", port, 0); }).error,
                  0);
        return shaking.start([&](auto* it) {
            socket.as<IAsynSSLServerInfo>()->SetServerName(static_cast<std::uint32_t>(name.size()),
                                                           name.data());
            return socket->Handshake(it);
        });
    }

    outcome write(std::string_view text) {
        return request(started_, text).run([&](auto* it) { return socket->Write(it); });
    }

    // Returns the text of one read, or "error N".
    std::string read(std::uint32_t size = 100'000) {
        request reading(started_, size);
        const outcome result = reading.run([&](auto* it) { return socket->Read(it); });
        return result.error == 0 ? reading.text(result.bytes) : "error " + std::to_string(result.error);
    }

    // Returns all that comes before the stream ends.
    std::string read_to_end() {
        std::string text;
        request reading(started_, 100'000);
        while (reading.run([&](auto* it) { return socket->Read(it); }).error == 0)
            text += reading.text(reading.result().bytes);
        EXPECT_EQ(reading.result(), stream_ended);
        return text;
    }

    bool has_closing_alert() {
        return call([&] { return socket.as<IAsynSSLServerInfo>()->HasClosingAlert(); }) == S_OK;
    }
    HRESULT close() {
        return call([&] { return socket->Close(); });
    }

    com_ptr<IAsynTcpSocket> inner;
    com_ptr<IAsynSSLSocket> socket;

private:
    HRESULT call(const std::function<HRESULT()>& method) {
        HRESULT result{};
        started_.run([&] { result = method(); });
        return result;
    }

    started_frame& started_;
};

// Returns text in which every shift, loss or repetition shows.
inline std::string numbered_text(std::size_t size) {
    std::string text;
    for (int number = 0; text.size() < size; ++number) text.append(std::to_string(number)).push_back(' ');
    text.resize(size);
    return text;
}

} // namespace framework
