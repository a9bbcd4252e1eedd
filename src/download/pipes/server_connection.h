#pragma once

#include "download/pipes/http/http_answer_reader.h"
#include "download/pipes/pipe_failure.h"
#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/framework_client/socket_device.h"
#include "plugin_support/url/proxy_info.h"

#include <memory>
#include <optional>

namespace ferrant {

// Where a connection leads, and how. A proxy of any type but SOCKS5 and HTTP counts as none.
struct server_route {
    std::string host;
    std::uint16_t port = 0;
    bool is_tls = false;
    plugin_support::proxy_info proxy;

    // Returns true if the connection ends at an HTTP proxy, to which requests name the whole URL.
    bool ends_at_proxy() const { return proxy.proxy_type == plugin_support::HTTP_PROXY && !is_tls; }
};

// A byte stream to a server, through its proxy, TLS and the speed limit, with the bytes that were received
// and not yet consumed. It does one thing at a time, and is closed when it is destroyed. Frame thread only.
class server_connection final : private plugin_support::asyn_io_handler {
public:
    class listener {
    public:
        // The connection is no longer busy. It may be destroyed inside this call, which never comes from
        // inside one of its own functions: what fails at once is over when that function returns.
        virtual void on_connection_ready() = 0;

    protected:
        ~listener() = default;
    };

    // Starts to connect. Reads draw on `limit`, unless it is null.
    server_connection(server_route route, ISpeedLimit* limit, listener& owner);

    const server_route& route() const { return route_; }
    bool is_busy() const { return is_busy_; }

    // Returns why the stream has ended or never stood, or nothing while it can be used.
    const std::optional<pipe_failure>& ending() const { return ending_; }
    // Returns true if the server has ended the stream in order, so that nothing was cut off.
    bool has_ended_cleanly() const { return has_ended_cleanly_; }

    // Each needs a connection that is neither busy nor ended.
    void send(std::string_view bytes);
    void receive(); // appends to the input, and invalidates all views of it

    std::string_view input() const { return input_; }
    void consume(std::size_t length) { input_.remove_prefix(length); }

private:
    enum class stage { connecting, tunneling, handshaking, established };

    void on_io_complete(plugin_support::asyn_io_operation* operation) override;
    void on_complete(plugin_support::io_type type, std::int32_t error, std::uint32_t bytes);
    void on_sent(std::uint32_t bytes);
    void on_received(std::uint32_t bytes);
    void on_tunnel_answer();
    void start_tls();
    void establish();
    void start(HRESULT started);
    void end(std::int32_t error);

    const server_route route_;
    const com_ptr<ISpeedLimit> limit_;
    listener& owner_;

    stage stage_ = stage::connecting;
    bool is_busy_ = false;
    std::optional<pipe_failure> ending_;
    bool has_ended_cleanly_ = false;
    std::optional<http_answer_reader> tunnel_answer_;

    plugin_support::asyn_io_operation* const sender_; // also connects
    std::uint32_t send_offset_ = 0;
    std::uint32_t send_length_ = 0;
    plugin_support::asyn_io_operation* const receiver_;
    std::uint32_t buffer_size_;
    bool was_buffer_filled_ = false;
    std::string_view input_; // in the receiver's buffer

    std::unique_ptr<plugin_support::asyn_socket_device> device_; // the outermost
    const plugin_support::asyn_ssl_socket_device* tls_ = nullptr;
};

} // namespace ferrant
