// Text: UTF-8 in this system, UTF-16 and the numbered code pages where it meets others.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace platform {

// What is not well-formed is replaced by U+FFFD, never refused.
std::u16string to_utf16(std::string_view utf8);
std::string to_utf8(std::u16string_view utf16);

bool is_utf8(std::string_view text);
bool is_ascii(std::string_view text);

// Code pages by the numbers that other systems know them by. 0 stands for UTF-8.
inline constexpr std::uint32_t ascii_code_page = 20127;
inline constexpr std::uint32_t utf8_code_page = 65001;

// From and to a code page. What is broken, or missing in the code page, is replaced. Nothing, with
// invalid_parameter as the last error, when the code page is not known.
std::optional<std::u16string> from_code_page(std::uint32_t code_page, std::string_view text);
std::optional<std::string> to_code_page(std::uint32_t code_page, std::u16string_view text,
                                        char replacement = '?');

// The same into the caller's buffer; returns how much of it was filled. 0 is a failure: insufficient_buffer,
// or invalid_parameter for an empty text or an unknown code page.
std::size_t from_code_page(std::uint32_t code_page, std::string_view text, std::span<char16_t> out);
std::size_t to_code_page(std::uint32_t code_page, std::u16string_view text, std::span<char> out,
                         char replacement = '?');

// Guesses the code page of a text, 0 when there is no telling. ASCII and UTF-8 are recognised, not guessed.
std::uint32_t detect_code_page(std::string_view text);

// Letter case is that of A to Z, whatever the locale.
constexpr char to_lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}
constexpr char16_t to_lower(char16_t c) {
    return c >= u'A' && c <= u'Z' ? static_cast<char16_t>(c - u'A' + u'a') : c;
}
std::string to_lower(std::string_view text);
int compare_ignoring_case(std::string_view a, std::string_view b); // as lower case, byte by byte
bool equal_ignoring_case(std::string_view a, std::string_view b);

} // namespace platform
