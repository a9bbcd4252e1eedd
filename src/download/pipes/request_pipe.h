#pragma once

#include "download/pipes/server_connection.h"
#include "download/pipes/server_pipe.h"

namespace ferrant {

// What HTTP and FTP have in common: the pipe fetches its assignment with one request for each range, on one
// connection for as long as the server keeps it. Where the assignment goes on in the unfinished body of an
// answer, it reads on there.
class request_pipe : public server_pipe, protected server_connection::listener {
protected:
    explicit request_pipe(com_ptr<server_resource> resource);

    // The protocol. Each function is called in a step, and may fail the pipe. Those that start a request are
    // called when the connection is free; the others until they have brought it to its next phase.

    // Makes the connection, unless there can be no request for `url()`.
    virtual void connect() = 0;
    // Goes on until it calls `set_connected`.
    virtual void log_in() { set_connected(); }
    virtual void ask(range wanted) = 0;
    // Goes on until it calls `take_answer`.
    virtual void read_head() = 0;
    // Returns the bytes of the body that have come since the last call. They stay until `receive_body`.
    virtual std::string_view take_piece() = 0;
    // Returns true if the answer has ended in order.
    virtual bool is_answer_complete() const = 0;
    // Goes on until there are bytes, or the answer is complete. Returns false if it has to wait.
    virtual bool receive_body() = 0;
    // Forgets the answer. `is_read` is false if bytes that `take_piece` returned are dropped. Returns true if
    // the connection can take another request.
    virtual bool release_answer(bool is_read) = 0;

    // Returns the URL that the connection was made for.
    const plugin_support::url_record& url() const { return url_; }
    // Returns a route to that URL's server.
    server_route make_route(encryption tls) const;

    void set_connected();
    void take_answer(const file_answer& answer);
    // Forgets the answer with its connection. The pipe then asks anew.
    void drop_connection();
    // Replaces a connection that has become useless while the pipe had no use for it. Otherwise it fails.
    void lose_connection(const pipe_failure& failure);

    std::optional<server_connection> connection_; // that carries the requests
    // The connection has been unused since its last answer began, so the server may have closed it.
    bool has_rested_ = false;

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

    // Returns true if the answer is the whole file, though the resource has served ranges.
    bool ignores_range(const file_answer& answer) const;
    void open_connection();
    bool start_request();
    bool await_owner();
    bool read_body();
    void pass_on(range wanted);
    void end_body();
    void drop_answer();

    const bool is_ftp_;
    phase phase_ = phase::unconnected;
    plugin_support::url_record url_;
    int ignored_ranges_ = 0;    // requests in a row that brought the whole file instead
    std::optional<range> body_; // what the answer has promised and was not passed on yet
    std::string_view piece_;    // its first bytes, in the memory of a connection
};

} // namespace ferrant
