// Converting bytes to and from hexadecimal text. Digits are upper case unless stated otherwise.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace plugin_support {

std::string byte_to_hex(std::uint8_t byte);
std::string bytes_to_hex(const void* bytes, std::size_t count);
void hex_string(const void* bytes, std::size_t count, std::string& out);
// Formats bytes for logs: ten to a line, each followed by "-".
void hex_dump(const void* bytes, std::size_t count, std::string& out);

// Writes two digits for each byte, without a terminating NUL.
void bytes_to_hex_chars(const void* bytes, std::size_t count, char* out);
// Writes the digits into a buffer. Returns false, writing nothing, if `count` is 0 or the buffer is too
// small.
bool bytes_to_hex_buffer(const void* bytes, std::size_t count, char* out, std::size_t out_size,
                         bool terminate);

// Each formats a 20-byte content id or digest.
std::string bytes20_to_hex_upper(const void* bytes);
std::string bytes20_to_hex_lower(const void* bytes);
std::string hash_string_to_hex(std::string_view hash); // empty for any other length

// Each formats a number with the most significant byte first.
std::string uint32_to_hex_be(std::uint32_t value);
std::string uint24_to_hex_be(std::uint32_t value);

constexpr bool is_hex_digit(char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
}
constexpr std::uint8_t hex_digit_value(char c) { // returns 0 for a non-digit
    if (!is_hex_digit(c)) return 0;
    return static_cast<std::uint8_t>(c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10);
}

// Decodes 40 digits. This and the next two functions treat a non-digit as 0.
void hex40_to_bytes20(const char* digits, std::uint8_t* out);
// Both omit bytes of value 0 from the result.
void hex_to_string(std::string_view digits, std::string& out);
void hex_chars_to_string(const char* digits, std::size_t pairs, std::string& out);

// Decodes the digits, ignoring an odd last one. Returns false at the first non-digit, with the bytes before
// it written, and false with nothing written if the buffer is too small.
bool hex_to_bytes(void* out, std::size_t out_size, std::string_view digits);

} // namespace plugin_support
