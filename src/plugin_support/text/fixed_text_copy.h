// Copying strings into and out of the fixed-size records of the interfaces.
#pragma once

#include "interfaces/com/fixed_text.h"

#include <algorithm>
#include <string>

namespace plugin_support {

// Each copies a string. Returns false if its length, real or claimed, exceeds the field.
template <std::size_t N>
bool copy_text(const std::string& from, fixed_text<N>& to) {
    if (from.size() > N) return false;
    to.length = static_cast<std::uint32_t>(from.size());
    std::ranges::copy(from, to.data);
    return true;
}
template <std::size_t N>
bool copy_text(const fixed_text<N>& from, std::string& to) {
    if (from.length > N) return false;
    to.assign(from.data, from.length);
    return true;
}

} // namespace plugin_support
