#pragma once

#include <cstdint>

// The errors with which SOCKS5 and TLS sockets complete a request, beside those of the platform.
enum layer_error : std::int32_t {
    layer_proxy_refused = 1928,    // the proxy refused the request or broke the protocol
    layer_connection_ended = 1929, // the connection below failed or ended
    layer_aborted = 1930,          // Close, a refused certificate, or any other failure of the layer itself
};
