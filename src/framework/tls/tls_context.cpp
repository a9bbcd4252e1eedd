#include "framework/tls/tls_context.h"

#include "platform/debug_text.h"
#include "platform/files/path.h"

#include <openssl/ssl.h>

namespace framework {
namespace {

// Values of "min_version".
enum : std::int32_t { tls_1_0 = 10, tls_1_2 = 12 };

void set_versions(SSL_CTX* context, std::int32_t min_version) {
    const bool allows_old = min_version == tls_1_0;
    SSL_CTX_set_min_proto_version(context, allows_old ? TLS1_VERSION : TLS1_2_VERSION);
    if (allows_old) SSL_CTX_set_security_level(context, 0); // their handshakes are signed with MD5 and SHA-1
}

// A store that cannot be read only makes certificates fail, so connections go on without it.
void load_trusted_certificates(SSL_CTX* context, const std::string& ca_file) {
    if (!SSL_CTX_set_default_verify_paths(context))
        platform::write_debug_text("TLS: cannot load the system's certificates");
    if (ca_file.empty()) return;
    const auto native = ca_file.starts_with('/') ? ca_file : platform::native_path(ca_file);
    if (!native || !SSL_CTX_load_verify_file(context, native->c_str()))
        platform::write_debug_text("TLS: cannot load certificates from " + ca_file);
}

} // namespace

SSL_CTX* tls_context::get() {
    if (context_) return context_.get();
    std::unique_ptr<SSL_CTX, deleter> made(SSL_CTX_new(TLS_client_method()));
    if (!made) return nullptr;
    SSL_CTX_set_options(made.get(), SSL_OP_NO_RENEGOTIATION);
    set_versions(made.get(), settings_.get_int("ssl", "min_version", tls_1_2));
    if (settings_.get_string("ssl", "verify", "1") != "0") { // as a number, "true" would read as 0
        SSL_CTX_set_verify(made.get(), SSL_VERIFY_PEER, nullptr);
        load_trusted_certificates(made.get(), settings_.get_string("ssl", "ca_file", ""));
    }
    context_ = std::move(made);
    return context_.get();
}

void tls_context::deleter::operator()(SSL_CTX* context) const {
    SSL_CTX_free(context);
}

} // namespace framework
