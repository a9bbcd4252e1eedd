/*
 * Gives plain and TLS connections the same blocking calls. There is no separate handshake: with
 * TLS it runs inside the first read or write, and its failure looks like the end of the stream.
 */
#include "peers/server_stream.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <unistd.h>

server_stream::server_stream(int socket, SSL_CTX* tls) : socket_(socket) {
    // Small writes go out at once instead of waiting for earlier ones to be acknowledged.
    const int on = 1;
    ::setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    if (!tls) return;
    ssl_.reset(SSL_new(tls), SSL_free);
    SSL_set_fd(ssl_.get(), socket);
    SSL_set_accept_state(ssl_.get());
}

// Clients await an answer before they say more, so nothing is lost by reading byte by byte.
std::string server_stream::read_to(std::string_view end) {
    std::string text;
    while (!text.ends_with(end)) {
        char next = 0;
        // An end or error before `end` has arrived discards the partial text, so callers never see
        // an unfinished head or line.
        if ((ssl_ ? SSL_read(ssl_.get(), &next, 1) : ::read(socket_, &next, 1)) <= 0) return {};
        text += next;
    }
    return text;
}

void server_stream::write(std::string_view bytes) {
    // A write may take only part of the bytes; the loop sends the rest.
    while (!bytes.empty()) {
        const auto length = ssl_ ? SSL_write(ssl_.get(), bytes.data(), static_cast<int>(bytes.size()))
                                 : ::write(socket_, bytes.data(), bytes.size());
        if (length <= 0) return;
        bytes.remove_prefix(length);
    }
}

void server_stream::send_closing_alert() {
    if (ssl_) SSL_shutdown(ssl_.get());
}

std::shared_ptr<SSL_CTX> make_server_context(const std::string& certificate) {
    if (certificate.empty()) return nullptr;
    std::shared_ptr<SSL_CTX> made(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    EXPECT_TRUE(SSL_CTX_use_certificate_file(made.get(), certificate.c_str(), SSL_FILETYPE_PEM));
    EXPECT_TRUE(SSL_CTX_use_PrivateKey_file(made.get(), certificate.c_str(), SSL_FILETYPE_PEM));
    return made;
}
