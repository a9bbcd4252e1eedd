#pragma once

#include "plugin_support/host_access/setting.h"

namespace wendle {

// Reads a value of the section "normal_dispatcher", raised to `min` if it is lower.
inline std::uint32_t read_setting(std::string_view key, std::int32_t fallback, std::int32_t min) {
    const std::int32_t value = plugin_support::module_setting.get_int("normal_dispatcher", key, fallback);
    return static_cast<std::uint32_t>(std::max(value, min));
}

} // namespace wendle
