#include "plugin_support/text/hex.h"

#include "platform/text/text.h"

#include <array>

namespace plugin_support {
namespace {

// The value of each character, or -1. Comparisons would mispredict on the random digits of hashes.
constexpr auto digit_values = [] {
    std::array<std::int8_t, 256> values;
    for (std::size_t i = 0; i < values.size(); ++i) {
        const auto c = static_cast<char>(i);
        values[i] = is_hex_digit(c) ? static_cast<std::int8_t>(hex_digit_value(c)) : -1;
    }
    return values;
}();

std::uint8_t pair_value(const char* digits) {
    return static_cast<std::uint8_t>(hex_digit_value(digits[0]) << 4 | hex_digit_value(digits[1]));
}

} // namespace

void bytes_to_hex_chars(const void* bytes, std::size_t count, char* out) {
    constexpr char digits[] = "0123456789ABCDEF";
    const auto* from = static_cast<const std::uint8_t*>(bytes);
    for (std::size_t i = 0; i < count; ++i) {
        *out++ = digits[from[i] >> 4];
        *out++ = digits[from[i] & 15];
    }
}

std::string byte_to_hex(std::uint8_t byte) {
    return bytes_to_hex(&byte, 1);
}

std::string bytes_to_hex(const void* bytes, std::size_t count) {
    std::string text(2 * count, '\0');
    bytes_to_hex_chars(bytes, count, text.data());
    return text;
}

void hex_string(const void* bytes, std::size_t count, std::string& out) {
    out = bytes_to_hex(bytes, count);
}

void hex_dump(const void* bytes, std::size_t count, std::string& out) {
    constexpr std::size_t bytes_per_line = 10;
    out.clear();
    for (std::size_t i = 0; i < count; ++i) {
        if (i % bytes_per_line == 0) out += '\n';
        out += byte_to_hex(static_cast<const std::uint8_t*>(bytes)[i]) + '-';
    }
}

bool bytes_to_hex_buffer(const void* bytes, std::size_t count, char* out, std::size_t out_size,
                         bool terminate) {
    if (bytes == nullptr || out == nullptr || count == 0) return false;
    if (out_size / 2 < count || out_size - 2 * count < (terminate ? 1 : 0)) return false;
    bytes_to_hex_chars(bytes, count, out);
    if (terminate) out[2 * count] = '\0';
    return true;
}

std::string bytes20_to_hex_upper(const void* bytes) {
    return bytes_to_hex(bytes, 20);
}

std::string bytes20_to_hex_lower(const void* bytes) {
    return platform::to_lower(bytes_to_hex(bytes, 20));
}

std::string hash_string_to_hex(std::string_view hash) {
    return hash.size() == 20 ? bytes20_to_hex_upper(hash.data()) : std::string();
}

std::string uint32_to_hex_be(std::uint32_t value) {
    const std::uint32_t swapped = __builtin_bswap32(value);
    return bytes_to_hex(&swapped, 4);
}

std::string uint24_to_hex_be(std::uint32_t value) {
    return uint32_to_hex_be(value).substr(2);
}

void hex40_to_bytes20(const char* digits, std::uint8_t* out) {
    for (int i = 0; i < 20; ++i) out[i] = pair_value(digits + 2 * i);
}

void hex_to_string(std::string_view digits, std::string& out) {
    std::string text;
    for (std::size_t i = 0; i + 1 < digits.size(); i += 2)
        if (const std::uint8_t byte = pair_value(&digits[i])) text += static_cast<char>(byte);
    out = std::move(text);
}

void hex_chars_to_string(const char* digits, std::size_t pairs, std::string& out) {
    hex_to_string({digits, 2 * pairs}, out);
}

bool hex_to_bytes(void* out, std::size_t out_size, std::string_view digits) {
    if (out_size < digits.size() / 2) return false;
    auto* to = static_cast<std::uint8_t*>(out);
    for (std::size_t i = 0; i + 1 < digits.size(); i += 2) {
        const int high = digit_values[static_cast<std::uint8_t>(digits[i])];
        const int low = digit_values[static_cast<std::uint8_t>(digits[i + 1])];
        if (high < 0 || low < 0) return false;
        *to++ = static_cast<std::uint8_t>(high << 4 | low);
    }
    return true;
}

} // namespace plugin_support
