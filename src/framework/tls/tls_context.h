#pragma once

#include "plugin_support/host_access/setting.h"

#include <memory>
#include <openssl/types.h>

namespace framework {

// What all TLS connections of one frame share: the protocol versions and the trusted certificates, from the
// settings of the section "ssl". Loading the certificates is slow, so it waits for the first connection.
class tls_context {
public:
    explicit tls_context(const plugin_support::setting& settings) : settings_(settings) {}

    // Returns the OpenSSL context, or null if it cannot be created. Frame thread only.
    SSL_CTX* get();

    // Releases the context, so that the next get reads the settings again. Open connections keep theirs.
    void reset() { context_.reset(); }

private:
    struct deleter {
        void operator()(SSL_CTX* context) const;
    };

    const plugin_support::setting& settings_;
    std::unique_ptr<SSL_CTX, deleter> context_;
};

} // namespace framework
