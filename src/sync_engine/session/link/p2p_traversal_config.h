#pragma once

#include <cstdint>

namespace halvesta {

// The tuning values of the engine's UDP socket. All are at least 1.
struct p2p_traversal_config {
    std::uint32_t socket_buffer = 65536; // bytes, in each direction
    std::uint32_t packet_length = 1024;  // a received datagram may have eight times as many bytes
    std::uint32_t receive_batch = 100;   // datagrams
    std::uint32_t send_batch = 10000;

    // Reads them from the settings.
    static p2p_traversal_config load();
};

} // namespace halvesta
