/*
 * Holds the limits as atomics, so that setters and getters can run on different threads without a
 * lock. Settings supply the first values, and later changes come through the setters.
 */
#include "download/dispatcher/global/connection_limits.h"

#include "plugin_support/host_access/setting.h"

#include <algorithm>

namespace wendle {
namespace {

std::uint32_t read_setting(std::string_view section, std::string_view key, std::uint32_t fallback) {
    // A stored -1 becomes 4294967295 here, which is the same as unlimited.
    return static_cast<std::uint32_t>(plugin_support::module_setting.get_int64(section, key, fallback));
}

} // namespace

connection_limits::connection_limits()
    : syn_num_for_others_(read_setting("global_dispatcher", "syn_num_for_others", 2)),
      global_connection_limit_(read_setting("env", "user_global_connection_limit", unlimited)),
      global_tcp_connection_limit_(read_setting("env", "user_global_tcp_connection_limit", unlimited)),
      global_udt_connection_limit_(read_setting("env", "user_global_udt_connection_limit", unlimited)) {
    // Needs syn_num_for_others_, which is declared first and so is already initialised.
    set_syn_connection_limit(read_setting("env", "user_syn_connection_limit", unlimited));
}

void connection_limits::set_global_connection_limit(std::uint32_t limit) {
    global_connection_limit_ = std::max(limit, 1u);
}

void connection_limits::set_global_tcp_connection_limit(std::uint32_t limit) {
    global_tcp_connection_limit_ = std::max(limit, 1u);
}

void connection_limits::set_global_udt_connection_limit(std::uint32_t limit) {
    global_udt_connection_limit_ = std::max(limit, 1u);
}

void connection_limits::set_syn_connection_limit(std::uint32_t limit) {
    // With 2 left to others, a limit of 10 gives 8. Limits of 2 or less give 1, as the comparison
    // keeps the subtraction from wrapping.
    syn_budget_ = limit > syn_num_for_others_ ? limit - syn_num_for_others_ : 1;
}

} // namespace wendle
