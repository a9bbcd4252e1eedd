#include "plugin_support/machine/machine_info.h"

#include "platform/process/module.h"
#include "plugin_support/files/file_version.h"

#include <cstdio>

namespace plugin_support {
namespace {

std::int32_t class_of(const platform::system_version& version) {
    constexpr std::uint32_t consumer_line = 1; // the platform id of systems that ran on top of another one
    if (version.major > 6) return 10;
    if (version.major == 6) return !version.workstation ? 9 : version.minor == 0 ? 7 : 8;
    if (version.major == 5) return version.minor == 0 ? 4 : version.minor == 1 ? 5 : 6;
    if (version.major < 4) return -1;
    switch (version.minor) {
    case 0: return version.platform_id == consumer_line ? 0 : 3;
    case 10: return 1;
    case 90: return 2;
    }
    return -1;
}

} // namespace

bool get_os_version(os_version_info& out, const platform::system_version& version) {
    out.version_class = class_of(version);
    out.service_pack = version.service_pack;
    out.detail = "M" + std::to_string(version.major) + "m" + std::to_string(version.minor) + "B" +
                 std::to_string(version.build) + "P" + std::to_string(version.platform_id);
    return true;
}

bool get_memory_info(memory_info& out) {
    const std::uint64_t bytes = platform::physical_memory();
    out = {static_cast<std::uint32_t>(bytes >> 20), "Mp" + std::to_string(bytes)};
    return true;
}

bool get_system_summary(system_summary& out) {
    out = {get_network_connection_type(), get_system_language_name(), get_screen_resolution(), {}};
    return true;
}

bool get_user_and_computer_name(user_info& out) {
    const auto user = platform::user_name();
    const auto host = platform::host_name();
    if (!user || !host) return false;
    out = {*user, {}, *host};
    return true;
}

std::string get_host_module_version() {
    return file_version_string(
        platform::loaded_library_path("Pindrel.dll").value_or(platform::program_path()));
}

std::string get_screen_resolution() {
    const platform::screen_size screen = platform::primary_screen();
    return std::to_string(screen.width) + "*" + std::to_string(screen.height);
}

std::string get_system_language_name(std::uint16_t id) {
    constexpr std::uint16_t chinese = 2052, american = 1033;
    if (id == chinese) return "CHN_PRC";
    if (id == american) return "EN_US";
    char text[sizeof "LANGffff"];
    std::snprintf(text, sizeof text, "LANG%x", id);
    return text;
}

std::int32_t get_network_connection_type(const std::vector<platform::network_adapter>& adapters) {
    bool networks = false, links = false;
    for (const platform::network_adapter& adapter : adapters) {
        if (adapter.loopback || adapter.ipv4_addresses.empty()) continue;
        links |= adapter.point_to_point;
        networks |= !adapter.point_to_point;
    }
    return links ? (networks ? 1 : 2) : networks ? 0 : -1;
}

} // namespace plugin_support
