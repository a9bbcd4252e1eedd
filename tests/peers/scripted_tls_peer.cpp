/*
 * Plays the server in a TLS session whose output goes to memory, so that the caller gets the
 * encrypted bytes and decides how to send them. handshake() has to come first; it sends by itself
 * those flights that the client must answer. After it, encrypt() and closing_alert() return
 * records, while receive() reads directly from the socket.
 */
#include "peers/scripted_tls_peer.h"

#include <openssl/ssl.h>

scripted_tls_peer::scripted_tls_peer(framework::plain_socket accepted, const std::string& certificate,
                                     version spoken)
    : socket(std::move(accepted)) {
    // The session holds its own reference to the context, so this one may end with the
    // constructor.
    const std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    SSL_CTX_set_max_proto_version(context.get(), spoken == tls_1_2 ? TLS1_2_VERSION : TLS1_3_VERSION);
    EXPECT_TRUE(SSL_CTX_use_certificate_file(context.get(), certificate.c_str(), SSL_FILETYPE_PEM));
    EXPECT_TRUE(SSL_CTX_use_PrivateKey_file(context.get(), certificate.c_str(), SSL_FILETYPE_PEM));
    ssl_ = {SSL_new(context.get()), SSL_free};
    SSL_set_bio(ssl_.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
}

// Input is fed byte by byte, so that nothing behind the handshake is taken from the socket.
std::string scripted_tls_peer::handshake() {
    while (SSL_accept(ssl_.get()) != 1) {
        if (const std::string flight = take_output(); !flight.empty()) socket.send(flight);
        // If OpenSSL wants anything but input, the handshake has failed, and the empty text leads
        // to the exception just as a closed socket does.
        const std::string byte = SSL_want_read(ssl_.get()) ? socket.receive(1) : "";
        if (byte.empty()) throw std::runtime_error("the handshake has failed");
        BIO_write(SSL_get_rbio(ssl_.get()), byte.data(), 1);
    }
    // From here on OpenSSL reads the socket itself, while output still goes to memory. BIO_NOCLOSE
    // leaves closing the descriptor to `socket`.
    SSL_set0_rbio(ssl_.get(), BIO_new_socket(socket.get(), BIO_NOCLOSE));
    return take_output();
}

std::string scripted_tls_peer::encrypt(std::string_view plaintext) {
    EXPECT_GT(SSL_write(ssl_.get(), plaintext.data(), static_cast<int>(plaintext.size())), 0);
    return take_output();
}

std::string scripted_tls_peer::closing_alert() {
    // One call writes the alert and does not wait for the client's.
    SSL_shutdown(ssl_.get());
    return take_output();
}

std::string scripted_tls_peer::receive(std::size_t size) {
    std::string text(size, '\0');
    std::size_t filled = 0;
    std::size_t more = 0;
    while (filled < size && SSL_read_ex(ssl_.get(), &text[filled], size - filled, &more)) filled += more;
    return text.substr(0, filled);
}

bool scripted_tls_peer::has_closing_alert() const {
    return (SSL_get_shutdown(ssl_.get()) & SSL_RECEIVED_SHUTDOWN) != 0;
}

std::string scripted_tls_peer::server_name() const {
    const char* const name = SSL_get_servername(ssl_.get(), TLSEXT_NAMETYPE_host_name);
    return name ? name : "";
}

std::string scripted_tls_peer::take_output() {
    BIO* const output = SSL_get_wbio(ssl_.get());
    // Reading empties the buffer, so each byte is returned once.
    std::string bytes(BIO_ctrl_pending(output), '\0');
    BIO_read(output, bytes.data(), static_cast<int>(bytes.size()));
    return bytes;
}
