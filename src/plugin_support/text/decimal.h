// Converting numbers to and from decimal text.
#pragma once

#include <cstdint>
#include <string>

namespace plugin_support {

inline std::string int8_to_string(std::int8_t value) {
    return std::to_string(value);
}
inline std::string int16_to_string(std::int16_t value) {
    return std::to_string(value);
}
inline std::string int32_to_string(std::int32_t value) {
    return std::to_string(value);
}
inline std::string int64_to_string(std::int64_t value) {
    return std::to_string(value);
}
inline std::string uint8_to_string(std::uint8_t value) {
    return std::to_string(value);
}
inline std::string uint16_to_string(std::uint16_t value) {
    return std::to_string(value);
}
inline std::string uint32_to_string(std::uint32_t value) {
    return std::to_string(value);
}
inline std::string uint64_to_string(std::uint64_t value) {
    return std::to_string(value);
}

// Returns the number with this many decimals, as "12.50". Unlike printf, it ignores the program's locale.
std::string double_to_string(double value, int decimals);

// Each parses the number at the start of the text, after white space. Returns 0 if there is none, and clamps
// a value that is out of range.
std::int32_t string_to_long(const std::string& text);
std::int64_t string_to_int64(const std::string& text);

// Each parses the whole text as a number, or throws a std::exception that quotes the text.
//
// Up to 32 bits, leading white space and one sign are allowed; a minus sign wraps an unsigned value, so "-1"
// is the maximum.
std::int8_t string_to_int8_checked(const std::string& text);
std::int16_t string_to_int16_checked(const std::string& text);
std::int32_t string_to_int32_checked(const std::string& text);
std::uint8_t string_to_uint8_checked(const std::string& text);
std::uint16_t string_to_uint16_checked(const std::string& text);
std::uint32_t string_to_uint32_checked(const std::string& text);
// The 64-bit variants allow only leading blanks and, for the signed one, a minus sign.
std::int64_t string_to_int64_checked(const std::string& text);
std::uint64_t string_to_uint64_checked(const std::string& text);

} // namespace plugin_support
