/*
 * Parses decimal and hexadecimal integers and converts bytes to and from hexadecimal digits. The
 * integer parsers share read_number, which works on an unsigned magnitude and applies the sign
 * last; they differ only in base, limits and the final cast.
 */
#include "sync_engine/base/numbers.h"

#include "plugin_support/text/hex.h"

#include <algorithm>
#include <charconv>

namespace halvesta {
namespace {

// The largest magnitudes that a type holds.
struct limits {
    // Kept apart because two's complement reaches one further below zero: 2147483647 but
    // -2147483648 in 32 bits.
    std::uint64_t positive, negative;
};
constexpr limits of_32_bits{INT32_MAX, std::uint64_t{1} << 31};
constexpr limits of_64_bits{INT64_MAX, std::uint64_t{1} << 63};
// The positive limit covers all 32 bits, so "ffffffff" passes as 4294967295 and the cast to a
// signed type makes it -1.
constexpr limits of_32_hex_bits{UINT32_MAX, std::uint64_t{1} << 31};

// Parses as much of a number as possible and returns it in two's complement. Sets `good` if the whole text
// was a number in range.
std::uint64_t read_number(std::string_view text, int base, limits most, bool& good) {
    // For an empty or entirely blank text the search finds nothing, and the minimum turns that
    // into the text's length.
    const std::size_t blanks = std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size());
    text.remove_prefix(blanks);
    const bool negative = text.starts_with('-');
    // Removes one sign at most. from_chars accepts none for an unsigned type, so "--5" gives 0 and
    // false.
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    if (base == 16 && (text.starts_with("0x") || text.starts_with("0X"))) {
        text.remove_prefix(2);
        if (text.empty()) text = "0"; // the prefix alone counts as 0
    }

    std::uint64_t magnitude = 0;
    const char* const end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, magnitude, base);
    const std::uint64_t largest = negative ? most.negative : most.positive;
    const bool too_large = error == std::errc::result_out_of_range || magnitude > largest;
    // from_chars leaves the magnitude at 0 on overflow, so the limit has to be filled in here.
    // "-2147483649" becomes 2147483648 here and finally -2147483648, with `good` false.
    if (too_large) magnitude = largest;
    good = blanks == 0 && error == std::errc{} && !too_large && stop == end;
    return negative ? 0 - magnitude : magnitude;
}

} // namespace

bool string_to_int(std::string_view text, std::int32_t& value) {
    bool good;
    value = static_cast<std::int32_t>(read_number(text, 10, of_32_bits, good));
    return good;
}

bool string_to_int64(std::string_view text, std::int64_t& value) {
    bool good;
    value = static_cast<std::int64_t>(read_number(text, 10, of_64_bits, good));
    return good;
}

bool wstring_to_int(std::u16string_view text, std::int32_t& value) {
    // Characters outside ASCII become bytes that are no digits, so they end the number.
    return string_to_int(platform::to_utf8(text), value);
}

bool wstring_to_int64(std::u16string_view text, std::int64_t& value) {
    return string_to_int64(platform::to_utf8(text), value);
}

bool hex_string_to_int(std::string_view text, std::int32_t& value) {
    bool good;
    value = static_cast<std::int32_t>(read_number(text, 16, of_32_hex_bits, good));
    return good;
}

std::string hex_encode(const void* bytes, std::size_t length) {
    std::string digits = plugin_support::bytes_to_hex(bytes, length);
    for (char& digit : digits) digit = platform::to_lower(digit);
    return digits;
}

bool hex_decode(std::string_view digits, std::vector<std::uint8_t>& out) {
    if (digits.empty() || digits.size() % 2 != 0) return false;
    for (std::size_t i = 0; i < digits.size(); i += 2) {
        std::uint8_t byte;
        // Decoding pair by pair leaves earlier bytes in `out` when a later pair is bad: "12zz"
        // appends 0x12 and returns false.
        if (!plugin_support::hex_to_bytes(&byte, 1, digits.substr(i, 2))) return false;
        out.push_back(byte);
    }
    return true;
}

std::string hex_decode(std::string_view digits) {
    std::string bytes(digits.size() / 2, '\0');
    // All or nothing, unlike the overload above. An empty text and a malformed one both give an
    // empty string.
    if (digits.size() % 2 != 0 || !plugin_support::hex_to_bytes(bytes.data(), bytes.size(), digits))
        return {};
    return bytes;
}

} // namespace halvesta
