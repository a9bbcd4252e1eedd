// Bytes as hexadecimal text, and back. Digits are upper case where nothing else is said.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace plugin_support {

std::string byte_to_hex(std::uint8_t byte);
std::string bytes_to_hex(const void* bytes, std::size_t count);
void hex_string(const void* bytes, std::size_t count, std::string& out);
// For logs: lines of ten bytes, each followed by "-".
void hex_dump(const void* bytes, std::size_t count, std::string& out);

// Two digits for each byte, without a NUL behind them.
void bytes_to_hex_chars(const void* bytes, std::size_t count, char* out);
// False, with nothing written, when there are no bytes or no room for all of them.
bool bytes_to_hex_buffer(const void* bytes, std::size_t count, char* out, std::size_t out_size,
                         bool terminate);

// Content ids and digests of 20 bytes.
std::string bytes20_to_hex_upper(const void* bytes);
std::string bytes20_to_hex_lower(const void* bytes);
std::string hash_string_to_hex(std::string_view hash); // empty for any other length

// The most significant byte first.
std::string uint32_to_hex_be(std::uint32_t value);
std::string uint24_to_hex_be(std::uint32_t value);

constexpr bool is_hex_digit(char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
}
constexpr std::uint8_t hex_digit_value(char c) { // 0 for what is no digit
    if (!is_hex_digit(c)) return 0;
    return static_cast<std::uint8_t>(c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10);
}

// These take any character for a digit; what is none counts as 0.
void hex40_to_bytes20(const char* digits, std::uint8_t* out);
// Bytes of value 0 are left out.
void hex_to_string(std::string_view digits, std::string& out);
void hex_chars_to_string(const char* digits, std::size_t pairs, std::string& out);

// False at the first character that is no digit, with the bytes before it written; false, with nothing
// written, when the buffer is too small. An odd last digit is dropped.
bool hex_to_bytes(void* out, std::size_t out_size, std::string_view digits);

} // namespace plugin_support
