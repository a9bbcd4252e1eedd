// An HTTP or HTTPS server that answers as a test says, rightly or wrongly.
#pragma once

#include "peers/connection_threads.h"
#include "peers/server_stream.h"

#include <vector>

struct received_request {
    std::string head;
    std::size_t number = 0;     // among all requests, from 0
    std::size_t connection = 0; // likewise

    std::string target() const;
    // Returns the value of a field, or an empty text.
    std::string field(const std::string& name) const;
};

struct scripted_answer {
    // What the server does when it has sent the bytes.
    enum ending {
        keep,  // waits for the next request, so it is silent if the answer is unfinished
        close, // ends the connection in order
        cut,   // closes it without TLS's closing alert
        reset, // sends a TCP reset, which may overtake the bytes
    };

    std::string bytes;
    ending then = keep;

    // Returns the answer with only so many bytes of its body.
    scripted_answer with_body_of(std::size_t length, ending how = cut) const;
};

// Each returns an answer that keeps the connection. `fields` are further lines of the head, each with CR LF.
scripted_answer status_answer(int status, const std::string& fields = {}, std::string_view body = {});
// A 206 with the bytes from `first` up to, but excluding, `end`.
scripted_answer part_answer(std::string_view file, std::size_t first, std::size_t end,
                            const std::string& fields = {});
// What a server with ranges says to the request: a 206, or a 416 beyond the file.
scripted_answer range_answer(std::string_view file, const received_request& request,
                             const std::string& fields = {});
scripted_answer chunked_answer(std::string_view file, std::size_t chunk_size, const std::string& fields = {});
// Returns a 200 whose body ends with the connection.
scripted_answer lengthless_answer(std::string_view file,
                                  scripted_answer::ending how = scripted_answer::close);

// Listens on a free port of 127.0.0.1 for as long as the object lives, with a thread for each connection.
class scripted_http_server {
public:
    // Called for one request at a time.
    using script = std::function<scripted_answer(const received_request&)>;

    // `certificate` is a file with certificate and key; empty for plain HTTP.
    explicit scripted_http_server(script answer, const std::string& certificate = {})
        : script_(std::move(answer)), tls_(make_server_context(certificate)) {}

    std::uint16_t port() const { return connections_.port(); }
    std::string url(const std::string& path = "/file.bin") const;

    std::vector<received_request> requests() const;
    std::size_t connection_count() const { return connections_.count(); }

private:
    connection_threads::ending serve(int socket, std::size_t number);
    scripted_answer answer(std::string head, std::size_t connection_number);

    const script script_;
    const std::shared_ptr<SSL_CTX> tls_; // null for plain HTTP

    std::mutex script_lock_;
    mutable std::mutex lock_;
    std::vector<received_request> requests_;
    connection_threads connections_{
        [this](int socket, std::size_t number) { return serve(socket, number); }}; // last: they use the rest
};
