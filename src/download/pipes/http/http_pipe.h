#pragma once

#include "download/pipes/http/http_answer.h"
#include "download/pipes/server_connection.h"
#include "download/pipes/server_pipe.h"

namespace ferrant {

// Fetches its assignment over HTTP or HTTPS, with one request for each range and on one connection for as
// long as the server keeps it.
class http_pipe final : public server_pipe, private server_connection::listener {
public:
    explicit http_pipe(com_ptr<server_resource> resource) : server_pipe(std::move(resource)) {}

private:
    enum class phase {
        unconnected, // just opened
        connecting,
        idle,      // no answer is outstanding; the connection may have been dropped
        asking,    // the request is out, and the head not yet in
        announced, // the owner has to accept the size
        reading,   // the body is unfinished
        finished,  // the file has ended, though the assignment has not
    };

    bool step() override;
    void reset_protocol() override;
    std::uint64_t body_position() const override;
    void on_connection_ready() override { run(); }

    // The steps of the phases.
    bool connect();
    bool await_connection();
    bool ask();
    bool read_head();
    bool await_owner();
    bool read_body();

    std::optional<std::string> make_request(const server_route& route, range wanted);
    void take_answer(const http_answer& answer);
    void parse_input();
    bool end_body();
    bool lose_connection(const pipe_failure& failure);
    void drop_answer(bool keeps_connection);

    phase phase_ = phase::unconnected;
    plugin_support::url_record url_; // that the connection was made for
    std::optional<server_connection> connection_;
    // The connection has been unused since its last answer began, so the server may have closed it.
    bool has_rested_ = false;

    std::optional<http_answer_reader> answer_;
    std::uint64_t requested_position_ = 0;
    std::optional<range> body_; // what the head has promised and was not passed on yet
    std::string_view piece_;    // its first bytes, in the connection's input
};

} // namespace ferrant
