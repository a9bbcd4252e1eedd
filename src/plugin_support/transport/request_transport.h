#pragma once

#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/framework_client/socket_device.h"
#include "plugin_support/framework_client/timeout_handler.h"
#include "plugin_support/transport/reply_reader.h"
#include "plugin_support/transport/server_route.h"

namespace plugin_support {

enum class request_stage { idle, connecting, sending, receiving, decoding };

enum class request_error : std::int32_t {
    timed_out = 1,
    connect_failed = 101,
    send_failed = 102,
    receive_failed = 103, // also when the server closes the connection
    bad_reply = 104,
    bad_checksum = 105, // the reply was encrypted with another key
    not_prepared = 255, // no memory, or a command that cannot be encoded
};

struct request_failure {
    request_error code;
    std::int32_t detail = 0; // the framework's error, or -1 if the device refused the call
    request_stage stage = request_stage::idle;
    std::size_t received_total = 0; // bytes of the reply's content
    std::int32_t http_status = 0;   // of a reply that is cut short or not acceptable, if it has one

    std::string to_string() const; // for logs
};

// The base class of clients that send one request at a time over TCP and read its reply. Frame thread only.
//
// A request ends with exactly one of on_reply and on_failure, unless it is reset. By then the transport is
// idle and its timers are killed, and it does not touch itself afterwards: the callback may start the next
// request or destroy the object. A failure may be reported before `start_request` returns.
//
// Only a complete reply leaves the connection open, and only a request on the same route reuses it, unless
// the peer has closed it or said that it will. A request is never sent twice: it may have had its effect.
//
// A host that means "no server" (no_server.h) refuses every connection, whatever proxy the route has.
class request_transport : private asyn_io_handler, protected timeout_handler {
public:
    static constexpr std::int32_t connect_priority = 50;

    ~request_transport() override;

    bool is_busy() const { return request_.has_value(); }

    // Drops the request without a callback, closes the connection and kills the timers.
    virtual void reset();
    // Has a request that waits for its connection go on, or fail. Does nothing if there is none.
    void permit_connection(bool is_permitted);

protected:
    // Writes draw on `write_limit`, unless it is null.
    explicit request_transport(com_ptr<ISpeedLimit> write_limit = nullptr);

    // Lets a reply come as late as the derived class allows. Otherwise each receive also has the framework's
    // timeout, 90 seconds.
    void disable_receive_timeout() { has_receive_timeout_ = false; }

    // Starts a request on an idle transport: make_head() followed by the body.
    void start_request(const server_route& route, std::string body, reply_reader reply);
    // Drops any request and the connection, and calls on_failure.
    void fail(request_failure failure);
    // Closes the connection of an idle transport.
    void close_connection();

    // Called when the request under way needs a new connection. Returns false to have it wait for a call of
    // permit_connection.
    virtual bool may_connect() { return true; }

    const server_route& route() const { return route_; }
    // Returns true if the server itself has refused the connection, or was silent. Behind a proxy nobody
    // knows.
    bool is_server_unreachable(const request_failure& failure) const;
    // Returns the dotted address at the other end of the connection, if it is known.
    std::optional<std::string> peer_address() const;
    // Returns for how many milliseconds the request has made no progress. Bytes that were written still make
    // some while the peer's system receives them; that is noticed from one call to the next.
    std::uint32_t time_stalled();

    // Returns the bytes that precede the body. It is called when the connection stands.
    virtual std::string make_head() = 0;
    // Reports progress. Unlike the other callbacks it must leave the transport alone.
    virtual void on_sent(std::uint32_t /*bytes*/) {}
    virtual void on_reply(std::string content) = 0;
    virtual void on_failure(const request_failure& failure) = 0;

    // Fails with timed_out. So a derived class gives a request a deadline by setting any timer before
    // `start_request`.
    void on_timeout(std::uint32_t timer_id) override;

private:
    struct request {
        std::string head;
        std::string body;
        reply_reader reply;
        request_stage stage = request_stage::idle;
        asyn_io_operation* operation = nullptr; // its buffer holds a piece of the request or of the reply
        std::size_t sent = 0;                   // of head and body
        std::size_t piece_start = 0;            // the part of head and body that is in the buffer
        std::size_t piece_end = 0;
        std::uint32_t under_way = 0; // bytes at the last call of time_stalled
    };

    void connect();
    void begin_sending();
    void send_next();
    void receive_next();
    void on_io_complete(asyn_io_operation* operation) override;
    void on_received(std::string_view bytes);
    void finish();
    void check_started(HRESULT result);
    void fail_stage(request_error code, std::int32_t detail = 0);
    void end_request();

    const com_ptr<ISpeedLimit> write_limit_;
    bool has_receive_timeout_ = true;
    server_route route_;
    std::unique_ptr<asyn_socket_device> device_; // null without a connection
    std::optional<request> request_;
    std::uint32_t last_activity_ = 0;
};

} // namespace plugin_support
