#include "download/tracker_agent/config/getconfig_commands.h"

#include "interfaces/servers/peer_info_service.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/machine/machine_info.h"
#include "plugin_support/wire/byte_stream.h"

namespace corvale {

using plugin_support::byte_stream;
using plugin_support::module_setting;

peer_description peer_description::current() {
    peer_description peer{.product_flag = static_cast<std::uint32_t>(module_setting.get_product_flag())};
    if (const auto service = plugin_support::query_registered_service<peer_info_service>()) {
        plugin_support::CStringSetter setter(&peer.peer_id);
        service->GetPeerId(&setter);
        service->GetPeerFlag(&peer.ability);
        service->GetNetworkType(&peer.network_type);
        service->GetInternalIp(&peer.internal_ip);
    }
    plugin_support::os_version_info system{};
    if (plugin_support::get_os_version(system)) {
        peer.os_type = system.version_class;
        peer.os_detail = system.detail;
    }
    return peer;
}

std::unique_ptr<cmd> cmd_getconfig::create_response() const {
    return std::make_unique<cmd_getconfig_resp>();
}

std::size_t cmd_getconfig::params_length() const {
    return 40 + config_version.size() + peer.peer_id.size() + peer.os_detail.size();
}

std::string cmd_getconfig::encode_params() const {
    std::string params(params_length(), '\0');
    byte_stream out(params.data(), params.size());
    out.write_string_host_order(config_version);
    out.write_string_host_order(peer.peer_id);
    out.write_u32(peer.ability);
    out.write_u32(peer.product_flag);
    out.write_u32(static_cast<std::uint32_t>(module_setting.get_product_release_id()));
    out.write_u32(peer.network_type);
    out.write_u32(peer.internal_ip);
    out.write_u32(peer.p2p_capability);
    out.write_u32(static_cast<std::uint32_t>(peer.os_type));
    out.write_string_host_order(peer.os_detail);
    return params;
}

void cmd_getconfig_resp::decode_params(std::string_view params) {
    byte_stream in(params.data(), params.size());
    result = in.read_u8();
    if (result != 0) return;
    for (std::uint32_t left = in.read_u32(); left > 0; --left) {
        value& read = values.emplace_back();
        for (std::string* const text : {&read.section, &read.key, &read.text})
            *text = in.read_string_host_order();
    }
}

} // namespace corvale
