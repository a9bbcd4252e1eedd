// The commands that ask for this peer's configuration.
#pragma once

#include "download/tracker_agent/commands/stracker_command.h"

#include <vector>

namespace corvale {

// What the server learns of this peer.
struct peer_description {
    // Asks the peer info service and the machine.
    static peer_description current();

    std::string peer_id = std::string(16, 'a'); // these stand for an unknown one
    std::uint32_t ability = 0;
    std::uint32_t product_flag = 0;
    std::uint32_t network_type = 0;
    std::uint32_t internal_ip = 0;
    std::uint32_t p2p_capability = 105; // choke, resource optimization, fin and extra data
    std::int32_t os_type = -1;
    std::string os_detail;
};

struct cmd_getconfig final : stracker_command {
    cmd_getconfig(std::string config_version, peer_description peer)
        : stracker_command(0x37), config_version(std::move(config_version)), peer(std::move(peer)) {}

    std::string name() const override { return "cmd_getconfig"; }
    std::unique_ptr<cmd> create_response() const override;

    std::string config_version;
    peer_description peer;

private:
    std::size_t params_length() const override;
    std::string encode_params() const override;
};

struct cmd_getconfig_resp final : stracker_command {
    struct value {
        std::string section, key, text;
    };

    cmd_getconfig_resp() : stracker_command(0x38) {}
    std::string name() const override { return "cmd_getconfig_resp"; }

    std::uint8_t result = 0;
    std::vector<value> values; // empty unless the result is 0

private:
    void decode_params(std::string_view params) override;
};

} // namespace corvale
