#pragma once

#include <cstdint>
#include <string>

namespace halvesta {

// Who this installation is to the service, and how its commands travel. The plug-in fills it in at its start,
// before it creates the first command.
struct client_record {
    std::string peer_id; // 16 characters
    std::uint32_t product_release_id = 0;
    bool wrap_with_http = true;
};
inline client_record this_client;

} // namespace halvesta
