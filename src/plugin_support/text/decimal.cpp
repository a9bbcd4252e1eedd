#include "plugin_support/text/decimal.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <limits>
#include <stdexcept>

namespace plugin_support {
namespace {

[[noreturn]] void fail(const std::string& text, const char* reason, const char* before = "") {
    constexpr std::size_t longest_message = 127;
    throw std::runtime_error((before + ("[" + text + "]") + reason).substr(0, longest_message));
}

constexpr char empty[] = " is an empty std::string.";
constexpr char overflowed[] = " overflowed.";
constexpr char non_numeric[] = " includes non-numberic character."; // logs are searched for this spelling

std::int64_t parse_within(const std::string& text, std::int64_t smallest, std::int64_t largest) {
    if (text.empty()) fail(text, empty);
    char* end;
    const std::int64_t value = std::strtoll(text.c_str(), &end, 10);
    if (value < smallest || value > largest) fail(text, overflowed);
    if (end != text.c_str() + text.size()) fail(text, non_numeric);
    return value;
}

template <class Narrow, class Wide>
Narrow narrow(const std::string& text, Wide value) {
    if (value < std::numeric_limits<Narrow>::min() || value > std::numeric_limits<Narrow>::max())
        fail(text, overflowed, " ");
    return static_cast<Narrow>(value);
}

template <class Number>
Number parse_64_bits(const std::string& text) {
    if (text.empty()) fail(text, empty);
    const char* end = text.data() + text.size();
    const char* begin = std::find_if(text.data(), end, [](char c) { return c != ' '; });
    Number value{};
    const auto [stop, error] = std::from_chars(begin, end, value);
    if (error == std::errc::result_out_of_range) fail(text, overflowed);
    if (error != std::errc{} || stop != end) fail(text, non_numeric);
    return value;
}

} // namespace

std::string double_to_string(double value, int decimals) {
    char text[512]; // the longest double has 309 digits before its point
    char* const end = std::to_chars(text, std::end(text), value, std::chars_format::fixed, decimals).ptr;
    return {text, end};
}

std::int32_t string_to_long(const std::string& text) {
    using limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(
        std::clamp<std::int64_t>(string_to_int64(text), limits::min(), limits::max()));
}

std::int64_t string_to_int64(const std::string& text) {
    return std::strtoll(text.c_str(), nullptr, 10);
}

std::int32_t string_to_int32_checked(const std::string& text) {
    using limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(parse_within(text, limits::min(), limits::max()));
}

std::uint32_t string_to_uint32_checked(const std::string& text) {
    constexpr std::int64_t largest = std::numeric_limits<std::uint32_t>::max();
    return static_cast<std::uint32_t>(parse_within(text, -largest, largest));
}

std::int8_t string_to_int8_checked(const std::string& text) {
    return narrow<std::int8_t>(text, string_to_int32_checked(text));
}

std::int16_t string_to_int16_checked(const std::string& text) {
    return narrow<std::int16_t>(text, string_to_int32_checked(text));
}

std::uint8_t string_to_uint8_checked(const std::string& text) {
    return narrow<std::uint8_t>(text, string_to_uint32_checked(text));
}

std::uint16_t string_to_uint16_checked(const std::string& text) {
    return narrow<std::uint16_t>(text, string_to_uint32_checked(text));
}

std::int64_t string_to_int64_checked(const std::string& text) {
    return parse_64_bits<std::int64_t>(text);
}

std::uint64_t string_to_uint64_checked(const std::string& text) {
    return parse_64_bits<std::uint64_t>(text);
}

} // namespace plugin_support
