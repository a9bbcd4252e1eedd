#pragma once

#include <memory>
#include <openssl/types.h>
#include <string>
#include <string_view>

// The server's end of one connection, with or without TLS. It blocks; a client that has gone ends it quietly.
class server_stream {
public:
    // Does not own the socket. `tls` is null for a plain connection.
    explicit server_stream(int socket, SSL_CTX* tls = nullptr);

    // Returns all up to and with the first `end`, or an empty text at the end of the stream.
    std::string read_to(std::string_view end);
    void write(std::string_view bytes);
    void send_closing_alert();

private:
    int socket_;
    std::shared_ptr<SSL> ssl_;
};

// Returns a server's context, or null without a file with certificate and key.
std::shared_ptr<SSL_CTX> make_server_context(const std::string& certificate);
