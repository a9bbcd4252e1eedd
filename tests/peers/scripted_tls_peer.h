#pragma once

#include "framework/plain_peer.h"

#include <memory>
#include <openssl/types.h>

// The server's end of one TLS connection, for tests that decide which bytes travel together, or damage them.
// It reads from its socket by itself, and blocks; what it writes is returned, for the test to send.
class scripted_tls_peer {
public:
    enum version { tls_1_2, tls_1_3 };

    // `certificate` is a file with certificate and key.
    scripted_tls_peer(framework::plain_socket accepted, const std::string& certificate, version = tls_1_3);

    // Runs the handshake, and returns what it has not sent: the last flight of TLS 1.2, or the tickets
    // of 1.3.
    std::string handshake();

    std::string encrypt(std::string_view plaintext);
    std::string closing_alert();

    // Returns `size` bytes of plaintext, or fewer if the stream ends.
    std::string receive(std::size_t size);
    bool has_closing_alert() const;

    // Returns the name that the client has sent, or an empty one.
    std::string server_name() const;

    framework::plain_socket socket;

private:
    std::string take_output();

    std::shared_ptr<SSL> ssl_;
};
