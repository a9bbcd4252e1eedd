// Text encodings: UTF-8 inside the system, UTF-16 and numbered code pages at its boundaries.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace platform {

// Each converts between UTF-8 and UTF-16. Malformed input is replaced by U+FFFD, never rejected.
std::u16string to_utf16(std::string_view utf8);
std::string to_utf8(std::u16string_view utf16);

bool is_utf8(std::string_view text);
bool is_ascii(std::string_view text);

// Code pages have the numbers that other systems use for them. 0 means UTF-8.
inline constexpr std::uint32_t ascii_code_page = 20127;
inline constexpr std::uint32_t gbk_code_page = 936;
inline constexpr std::uint32_t utf8_code_page = 65001;

// Each converts from or to a code page, replacing malformed and unmappable characters. Returns nullopt, with
// invalid_parameter, for an unknown code page.
std::optional<std::u16string> from_code_page(std::uint32_t code_page, std::string_view text);
std::optional<std::string> to_code_page(std::uint32_t code_page, std::u16string_view text,
                                        char replacement = '?');

// Each converts into the caller's buffer and returns the length written. Returns 0 on failure, with
// insufficient_buffer, or invalid_parameter for an empty text or an unknown code page.
std::size_t from_code_page(std::uint32_t code_page, std::string_view text, std::span<char16_t> out);
std::size_t to_code_page(std::uint32_t code_page, std::u16string_view text, std::span<char> out,
                         char replacement = '?');

// Guesses the code page of a text; returns 0 if it cannot. ASCII and UTF-8 are detected exactly.
std::uint32_t detect_code_page(std::string_view text);

// Case folding covers A to Z only, whatever the locale.
constexpr char to_lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}
constexpr char16_t to_lower(char16_t c) {
    return c >= u'A' && c <= u'Z' ? static_cast<char16_t>(c - u'A' + u'a') : c;
}
std::string to_lower(std::string_view text);
int compare_ignoring_case(std::string_view a, std::string_view b); // compares the lower-case bytes
bool equal_ignoring_case(std::string_view a, std::string_view b);

} // namespace platform
