// Percent-encoding. The encoders keep existing escapes, so encoding twice is harmless.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace plugin_support {

constexpr bool is_url_reserved_char(char c) {
    return std::string_view("$&+,/:;=?@").find(c) != std::string_view::npos;
}
constexpr bool url_char_needs_escape(char c) {
    return (c >= 0 && c <= ' ') || std::string_view("\"#%<>[\\]^`{|}~\x7F").find(c) != std::string_view::npos;
}

std::string url_decode(std::string_view text);
std::string url_normalize_path(std::string_view text); // decodes all but reserved characters

std::string url_encode_keep_escapes(std::string_view text);
std::string url_encode_reserved(std::string_view text); // escapes reserved characters, too

// Encodes the text, also escaping every multi-byte character of the code page. Returns the text unchanged if
// it is not valid in that code page.
std::string url_encode(const std::string& text, std::uint32_t code_page);
std::string url_encode_detected(const std::string& text); // in the detected code page
std::string url_encode_utf8(const std::string& text);     // as UTF-8, from any code page
inline std::string url_encode_ansi(const std::string& text) {
    return url_encode_utf8(text);
}

} // namespace plugin_support
