// Texts compared without regard to the case of A to Z.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace plugin_support {

// Where the needle begins for the first time, or npos.
std::size_t find_no_case(std::string_view text, std::string_view needle);
std::size_t find_no_case_w(std::u16string_view text, std::u16string_view needle);

bool equals_no_case(std::string_view a, std::string_view b);
bool equals_no_case_w(std::u16string_view a, std::u16string_view b);

// Whether some characters of the text take more than one byte.
bool has_multibyte_chars(const void* bytes, std::uint32_t length);

} // namespace plugin_support
