#pragma once

#include "download/pipes/http/http_answer_reader.h"
#include "download/pipes/pipe_failure.h"
#include "download/pipes/server_route.h"
#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/framework_client/socket_device.h"

#include <memory>
#include <optional>

namespace ferrant {

// A byte stream to a server, through its proxy, TLS and the speed limit, with the bytes that were received
// and not yet consumed. It does one thing at a time, and is closed when it has ended or is destroyed. Frame
// thread only.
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

    // Starts to connect. Reads draw on `limit`, unless it is null. TLS resumes the session of `resumed`,
    // which must outlive this connection, unless it is null.
    server_connection(server_route route, ISpeedLimit* limit, listener& owner,
                      const server_connection* resumed = nullptr);

    const server_route& route() const { return route_; }
    bool is_busy() const { return is_busy_; }
    // Returns the server's IPv4 address, its first octet lowest. Returns 0 behind a proxy.
    std::uint32_t server_ip() const;

    // Returns why the stream has ended or never stood, or nothing while it can be used.
    const std::optional<pipe_failure>& ending() const { return ending_; }
    // Returns true if the server has ended the stream in order, so that nothing was cut off.
    bool has_ended_cleanly() const { return has_ended_cleanly_; }

    // Each needs a connection that is neither busy nor ended.
    void send(std::string_view bytes);
    void receive(); // appends to the input, and invalidates all views of it
    // Secures a connection that has no limit, and whose route has TLS on request.
    void start_tls();

    std::string_view input() const { return input_; }
    void consume(std::size_t length);

private:
    enum class stage { connecting, tunneling, handshaking, established };

    void on_io_complete(plugin_support::asyn_io_operation* operation) override;
    void on_complete(plugin_support::io_type type, std::int32_t error, std::uint32_t bytes);
    void on_sent(std::uint32_t bytes);
    void on_received(std::uint32_t bytes);
    void on_tunnel_answer();
    // Returns true if what is sent now cannot be read by others, or need not be secret.
    bool is_safe_to_send() const;
    void enter();
    void establish();
    void start(HRESULT started);
    void end(std::int32_t error);

    const server_route route_;
    const com_ptr<ISpeedLimit> limit_;
    const server_connection* const resumed_;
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
