// Case-insensitive search and comparison, for A to Z.
#pragma once

#include <cstddef>
#include <string_view>

namespace plugin_support {

// Returns the position of the needle's first occurrence, or npos.
std::size_t find_no_case(std::string_view text, std::string_view needle);
std::size_t find_no_case_w(std::u16string_view text, std::u16string_view needle);

bool equals_no_case(std::string_view a, std::string_view b);
bool equals_no_case_w(std::u16string_view a, std::u16string_view b);

} // namespace plugin_support
