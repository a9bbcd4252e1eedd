// Converting numbers and bytes to and from text.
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

// These return true if the whole text is a number with at most one sign. Otherwise `value` is a best effort:
// the number up to the first other character, clamped if out of range, or 0. Leading white space is skipped,
// but also makes the result false.
bool string_to_int(std::string_view text, std::int32_t& value);
bool string_to_int64(std::string_view text, std::int64_t& value);
bool wstring_to_int(std::u16string_view text, std::int32_t& value);
bool wstring_to_int64(std::u16string_view text, std::int64_t& value);
// Parses up to eight hexadecimal digits, optionally after 0x. They include the sign bit: "ffffffff" is -1.
bool hex_string_to_int(std::string_view text, std::int32_t& value);

// Returns two lower-case digits per byte, the form of digests and ids in databases and on the service.
std::string hex_encode(const void* bytes, std::size_t length);
inline std::string hex_encode(std::string_view bytes) {
    return hex_encode(bytes.data(), bytes.size());
}

// Appends the decoded bytes to `out`. Returns false, appending nothing, for an empty text or an odd number of
// digits, and stops with false at the first pair that is not hexadecimal.
bool hex_decode(std::string_view digits, std::vector<std::uint8_t>& out);
// Returns the decoded bytes, or none unless the whole text is pairs of hexadecimal digits.
std::string hex_decode(std::string_view digits);

} // namespace halvesta
