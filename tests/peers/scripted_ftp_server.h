#pragma once

#include "peers/connection_threads.h"
#include "peers/server_stream.h"

#include <string>
#include <vector>

// One reply of the server, which a test may change before it is sent.
struct ftp_exchange {
    std::string command; // empty for the greeting, "end" for the reply to the end of a transfer
    std::size_t connection = 0;
    std::string reply;   // without its last line end; empty for none
    std::string data;    // for the data connection, after a reply to RETR that begins with "1"
    bool cuts = false;   // whether the data ends without TLS's closing alert
    bool closes = false; // whether the connection ends after it

    // Returns true if the command begins with this word.
    bool is(std::string_view verb) const { return command.substr(0, command.find(' ')) == verb; }
};

// An FTP server on 127.0.0.1 with one file, whatever path it is asked for. It is sound but for what a test
// changes, and its passive addresses are always wrong, as behind a gateway.
class scripted_ftp_server {
public:
    using script = std::function<void(ftp_exchange&)>;

    // `certificate` is a file with certificate and key, for clients that ask for TLS.
    explicit scripted_ftp_server(
        std::string file, script change = [](ftp_exchange&) {}, const std::string& certificate = {})
        : file_(std::move(file)), change_(std::move(change)), tls_(make_server_context(certificate)) {}

    std::uint16_t port() const { return connections_.port(); }
    std::string url(const std::string& path = "/a/file.bin") const {
        return (tls_ ? "ftps://127.0.0.1:" : "ftp://127.0.0.1:") + std::to_string(port()) + path;
    }
    std::size_t connection_count() const { return connections_.count(); }
    // Returns the commands with the number of their connection, as "0 TYPE I".
    std::vector<std::string> commands() const;

private:
    class session;

    const std::string file_;
    const script change_;
    const std::shared_ptr<SSL_CTX> tls_; // or null
    mutable std::mutex lock_;            // also of the script
    std::vector<std::string> commands_;
    connection_threads connections_{
        [this](int socket, std::size_t number) { return serve(socket, number); }}; // last: they use the rest

    connection_threads::ending serve(int socket, std::size_t number);
};
