// Machine information for reports. Nothing here throws: an unknown value is false, -1 or empty.
#pragma once

#include "platform/net/network.h"
#include "platform/process/machine.h"

#include <cstdint>
#include <string>
#include <vector>

namespace plugin_support {

struct os_version_info {
    std::int32_t version_class; // the servers' numbering, 0 to 10; -1 for a version they do not know
    std::string service_pack;
    std::string detail; // "M6m1B7601P2"
};

struct memory_info {
    std::uint32_t total_mb;
    std::string text; // "Mp" followed by the size in bytes
};

struct system_summary {
    std::int32_t connection_type;
    std::string language;
    std::string screen;
    std::string reserved; // always empty
};

struct user_info {
    std::string user_name;
    std::string reserved; // always empty
    std::string host_name;
};

bool get_os_version(os_version_info& out, const platform::system_version& version = platform::this_system);
bool get_memory_info(memory_info& out);
bool get_system_summary(system_summary& out);
bool get_user_and_computer_name(user_info& out); // leaves `out` unchanged on failure

std::string get_host_module_version(); // the program's version if the host is not loaded
std::string get_screen_resolution();   // "1920*1080"
std::string get_system_language_name(std::uint16_t id = platform::language_id());

// Returns the connection type, ignoring loopback: 0 networks, 2 point-to-point links, 1 both, -1 none.
std::int32_t get_network_connection_type(
    const std::vector<platform::network_adapter>& adapters = platform::network_adapters());

// Returns false: this platform has no service database.
constexpr bool is_service_database_locked() {
    return false;
}

} // namespace plugin_support
