// The file that holds the registry: a JSON object of keys by their full paths, each an object of its values.
// Private to the platform layer.
#pragma once

#include "platform/text/text.h"

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <variant>

namespace platform {

struct less_ignoring_case {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return compare_ignoring_case(a, b) < 0; }
};

using registry_value = std::variant<std::string, std::uint32_t>;
using registry_values = std::map<std::string, registry_value, less_ignoring_case>;
using registry_keys = std::map<std::string, registry_values, less_ignoring_case>;

// Returns all keys, none if there is no file, or nullopt with the reason in last_error().
std::optional<registry_keys> read_registry_file();

// Lets `change` edit the keys while other writers wait, and stores them if it returns no_error. Returns
// false, with the reason in last_error(), if it returns another code or the file cannot be read or written.
bool change_registry_file(const std::function<std::uint32_t(registry_keys&)>& change);

} // namespace platform
