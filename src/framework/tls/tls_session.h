#pragma once

#include <memory>
#include <openssl/types.h>
#include <span>
#include <string>

namespace framework {

// The client side of one TLS connection, over memory: it does no I/O. Its owner gives it the bytes that came
// from the server, and sends the output that any call may leave. Once it has failed it stays failed.
class tls_session {
public:
    // Fails without a context, and for a `server_name` that is no host name or dotted address.
    tls_session(SSL_CTX* context, std::string server_name);

    // Offers the server the session of another connection in the handshake, which must not have begun.
    void resume(const tls_session& other);

    // Lends the session received bytes, which it reads in place. They must stay unchanged, and no others may
    // be given, until handshake or read has asked for more input.
    void set_input(std::span<const char> received);

    std::size_t output_size() const;
    // Moves the first bytes of the output into `buffer`, which must not be longer than the output.
    void take_output(std::span<char> buffer);

    // Continues the handshake. Returns true when it has finished, although output may remain; false if it
    // needs more input or has failed.
    bool handshake();

    // Decrypts as much as the input holds and `buffer` takes, and returns the number of bytes. Returns 0 if
    // it needs more input or the stream has ended.
    std::size_t read(std::span<char> buffer);

    // Encrypts all of `plaintext` into the output. Returns false if the session has failed.
    bool write(std::span<const char> plaintext);

    // Adds the closing alert to the output, if the handshake has finished and nothing has failed.
    void shut_down();

    bool has_closing_alert() const { return has_closing_alert_; }
    bool has_failed() const { return !failure_.empty(); }
    const std::string& failure() const { return failure_; } // the reason, for the debug text

private:
    struct deleter {
        void operator()(SSL* ssl) const;
    };

    bool set_server_name(std::string name);
    bool has_read_all_input() const;
    void fail();

    std::unique_ptr<SSL, deleter> ssl_; // may be null after a failure
    std::string failure_;
    bool has_closing_alert_ = false;
};

} // namespace framework
