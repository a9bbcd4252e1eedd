// Numbers and bytes as text, and back.
#pragma once

#include "platform/text/text.h"
#include "plugin_support/text/decimal.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace halvesta {

inline std::string int_to_string(std::int32_t value) {
    return std::to_string(value);
}
inline std::string uint_to_string(std::uint32_t value) {
    return std::to_string(value);
}
using plugin_support::int64_to_string;
using plugin_support::uint64_to_string;
inline std::u16string int_to_wstring(std::int32_t value) {
    return platform::to_utf16(std::to_string(value));
}
inline std::u16string uint_to_wstring(std::uint32_t value) {
    return platform::to_utf16(std::to_string(value));
}
inline std::u16string int64_to_wstring(std::int64_t value) {
    return platform::to_utf16(std::to_string(value));
}
inline std::u16string uint64_to_wstring(std::uint64_t value) {
    return platform::to_utf16(std::to_string(value));
}

// These are true when the whole text is a number, with at most one sign before it. Otherwise `value` is what
// could be read: the number up to the first other character, the nearest value to one out of range, or 0.
// White space in front is skipped, but it makes the result false too.
bool string_to_int(std::string_view text, std::int32_t& value);
bool string_to_int64(std::string_view text, std::int64_t& value);
bool wstring_to_int(std::u16string_view text, std::int32_t& value);
bool wstring_to_int64(std::u16string_view text, std::int64_t& value);
// Up to eight digits, which may begin with 0x. The sign bit is one of the digits' bits: "ffffffff" is -1.
bool hex_string_to_int(std::string_view text, std::int32_t& value);

// Two lower-case digits for each byte: how databases and the service know digests and ids.
std::string hex_encode(const void* bytes, std::size_t length);
inline std::string hex_encode(std::string_view bytes) {
    return hex_encode(bytes.data(), bytes.size());
}

// Appends the bytes to `out`. False for an empty text, an odd number of digits (nothing is appended then) and
// at the first pair that is not made of digits.
bool hex_decode(std::string_view digits, std::vector<std::uint8_t>& out);

} // namespace halvesta
