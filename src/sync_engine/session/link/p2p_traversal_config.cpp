#include "sync_engine/session/link/p2p_traversal_config.h"

#include "plugin_support/host_access/setting.h"

namespace halvesta {
namespace {

void read_positive(std::string_view key, std::uint32_t& value) {
    const std::int32_t set = plugin_support::module_setting.get_int("peer_download", key, 0);
    if (set >= 1) value = static_cast<std::uint32_t>(set);
}

} // namespace

p2p_traversal_config p2p_traversal_config::load() {
    p2p_traversal_config config;
    read_positive("P2P_DEFAULT_SEND_RECV_SPACE", config.socket_buffer);
    read_positive("P2P_DEFAULT_DATA_PACKET_LENGTH", config.packet_length);
    read_positive("UDP_SOCKET_PORTAL_RECV_PACKET_NUM_EACH_TIME", config.receive_batch);
    read_positive("UDP_SOCKET_PORTAL_SEND_PACKET_NUM_EACH_TIME", config.send_batch);
    return config;
}

} // namespace halvesta
