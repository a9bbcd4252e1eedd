#include "sync_engine/session/config/endpoints.h"

#include "plugin_support/host_access/setting.h"

namespace halvesta {
namespace {

using plugin_support::module_setting;

constexpr std::string_view section = "halvesta";
constexpr std::int32_t tls_scheme = 3;

std::uint16_t read_port(std::string_view key, std::uint16_t fallback) {
    return static_cast<std::uint16_t>(module_setting.get_int(section, key, fallback));
}

server_address read_tcp_server(std::string_view key, std::string_view default_host) {
    return {module_setting.get_string(section, key, default_host), read_port("port", 80)};
}

} // namespace

server_address command_server_address() {
    return read_tcp_server("halvesta_conn_server", "sync.norvek.example");
}

server_address register_server_address() {
    return read_tcp_server("halvesta_reg_server", "register.norvek.example");
}

server_address web_server_address() {
    return read_tcp_server("halvesta_web_server", "www.norvek.example");
}

server_address ping_server_address() {
    return {module_setting.get_string(section, "halvesta_ping_server", "ping.norvek.example"),
            read_port("ping_udp_port", 8700)};
}

bool commands_use_tls() {
    return module_setting.get_int(section, "schema_type_protocol", 0) == tls_scheme;
}

std::uint16_t https_port() {
    return read_port("https_port", 443);
}

} // namespace halvesta
