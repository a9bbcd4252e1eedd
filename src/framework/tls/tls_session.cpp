#include "framework/tls/tls_session.h"

#include "plugin_support/base/assertion.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

// OpenSSL explains a result through the thread's error queue, which other libraries use too. So the queue is
// cleared before every step.

namespace framework {

tls_session::tls_session(SSL_CTX* context, std::string server_name) {
    ERR_clear_error();
    ssl_.reset(SSL_new(context));
    BIO* const output = ssl_ ? BIO_new(BIO_s_mem()) : nullptr;
    if (!output) {
        fail();
        return;
    }
    SSL_set0_wbio(ssl_.get(), output);
    SSL_set_connect_state(ssl_.get());
    set_input({"", 0});
    if (!set_server_name(std::move(server_name))) failure_ = "invalid server name";
}

bool tls_session::set_server_name(std::string name) {
    if (name.ends_with('.')) name.pop_back(); // certificates name hosts without the root's dot
    // OpenSSL would check nothing for an empty name, and let a leading dot match every host of the domain.
    if (name.empty() || name.starts_with('.') || name.find('\0') != name.npos) return false;
    if (X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(ssl_.get()), name.c_str())) return true; // never sent
    SSL_set_hostflags(ssl_.get(), X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
    return SSL_set1_host(ssl_.get(), name.c_str()) && SSL_set_tlsext_host_name(ssl_.get(), name.c_str());
}

// Offers a copy, because OpenSSL marks the session of a connection that fails as unusable.
void tls_session::resume(const tls_session& other) {
    if (has_failed() || other.has_failed()) return;
    debug_assert(SSL_in_before(ssl_.get())); // the handshake has not begun
    const SSL_SESSION* const established = SSL_get0_session(other.ssl_.get());
    SSL_SESSION* const offered = established ? SSL_SESSION_dup(established) : nullptr;
    if (offered) SSL_set_session(ssl_.get(), offered);
    SSL_SESSION_free(offered);
    ERR_clear_error();
}

void tls_session::set_input(std::span<const char> received) {
    debug_assert(has_read_all_input());
    BIO* const input = BIO_new_mem_buf(received.data(), static_cast<int>(received.size()));
    if (!input) return fail();
    BIO_set_mem_eof_return(input, -1); // its end is not the end of the stream
    SSL_set0_rbio(ssl_.get(), input);
}

bool tls_session::has_read_all_input() const {
    BIO* const input = SSL_get_rbio(ssl_.get());
    return !input || BIO_ctrl_pending(input) == 0;
}

std::size_t tls_session::output_size() const {
    return ssl_ ? BIO_ctrl_pending(SSL_get_wbio(ssl_.get())) : 0;
}

void tls_session::take_output(std::span<char> buffer) {
    std::size_t taken = 0;
    BIO_read_ex(SSL_get_wbio(ssl_.get()), buffer.data(), buffer.size(), &taken);
    vorhelm_assert(taken == buffer.size());
}

bool tls_session::handshake() {
    if (has_failed()) return false;
    ERR_clear_error();
    const int result = SSL_do_handshake(ssl_.get());
    if (result == 1) return true;
    if (SSL_get_error(ssl_.get(), result) != SSL_ERROR_WANT_READ) fail();
    return false;
}

std::size_t tls_session::read(std::span<char> buffer) {
    if (has_failed() || has_closing_alert_) return 0;
    ERR_clear_error();
    std::size_t filled = 0;
    for (std::size_t more = 0; filled < buffer.size(); filled += more) {
        if (SSL_read_ex(ssl_.get(), buffer.data() + filled, buffer.size() - filled, &more)) continue;
        const int reason = SSL_get_error(ssl_.get(), 0);
        if (reason == SSL_ERROR_ZERO_RETURN)
            has_closing_alert_ = true;
        else if (reason != SSL_ERROR_WANT_READ)
            fail();
        break;
    }
    return filled;
}

bool tls_session::write(std::span<const char> plaintext) {
    if (has_failed()) return false;
    ERR_clear_error();
    std::size_t written = 0;
    if (!SSL_write_ex(ssl_.get(), plaintext.data(), plaintext.size(), &written)) fail();
    return !has_failed();
}

void tls_session::shut_down() {
    if (has_failed() || !SSL_is_init_finished(ssl_.get())) return;
    SSL_shutdown(ssl_.get()); // the server's answer is not awaited
    ERR_clear_error();
}

void tls_session::fail() {
    const unsigned long error = ERR_peek_error();
    const char* const reason = ERR_reason_error_string(error);
    failure_ = reason ? reason : "unknown error";
    if (ERR_GET_REASON(error) == SSL_R_CERTIFICATE_VERIFY_FAILED && ssl_)
        failure_.append(": ").append(X509_verify_cert_error_string(SSL_get_verify_result(ssl_.get())));
    ERR_clear_error();
}

void tls_session::deleter::operator()(SSL* ssl) const {
    SSL_free(ssl);
}

} // namespace framework
