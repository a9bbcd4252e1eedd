// The parts of a path as the service names it: "/docs/a.txt". The root is "/".
#pragma once

#include <algorithm>
#include <string_view>

namespace halvesta {

// Returns the folder that holds it; the root is its own.
constexpr std::u16string_view parent_path(std::u16string_view path) {
    return path.substr(0, std::max<std::size_t>(path.rfind(u'/'), 1));
}

constexpr std::u16string_view last_name(std::u16string_view path) {
    return path.substr(path.rfind(u'/') + 1);
}

} // namespace halvesta
