// Strings: UTF-16 in the user interface and in paths, UTF-8 in databases, settings and on the wire. Case
// folding covers A to Z only.
#pragma once

#include "platform/text/text.h"
#include "plugin_support/url/url_codec.h"

#include <algorithm>
#include <ostream>
#include <string>
#include <string_view>

namespace halvesta {

using text_piece = std::string_view;

inline std::u16string utf8_to_wide(text_piece text) {
    return platform::to_utf16(text);
}
inline std::string wide_to_utf8(std::u16string_view text) {
    return platform::to_utf8(text);
}
// The native narrow encoding is UTF-8 too.
inline std::u16string native_to_wide(text_piece text) {
    return platform::to_utf16(text);
}
inline std::string wide_to_native(std::u16string_view text) {
    return platform::to_utf8(text);
}
inline std::ostream& ostream_write_wide(std::ostream& out, std::u16string_view text) {
    return out << wide_to_native(text);
}

enum trim_ends : int { trim_start = 1, trim_end = 2, trim_both = trim_start | trim_end };

// Removes leading and trailing characters that are in the set. Returns the ends at which any were removed; a
// text consisting only of such characters counts for all requested ends. `out` may be the text itself.
int trim_by_set(text_piece text, text_piece set, trim_ends ends, std::string& out);
int trim_by_set(std::u16string_view text, std::u16string_view set, trim_ends ends, std::u16string& out);

inline bool trim_both_by_set(text_piece text, text_piece set, std::string& out) {
    return trim_by_set(text, set, trim_both, out) != 0;
}
inline bool trim_both_by_set(std::u16string_view text, std::u16string_view set, std::u16string& out) {
    return trim_by_set(text, set, trim_both, out) != 0;
}

// Trims white space: ASCII's in narrow strings, Unicode's in wide ones.
int trim_blanks(text_piece text, trim_ends ends, std::string& out);
int trim_blanks(std::u16string_view text, trim_ends ends, std::u16string& out);

bool starts_with_ascii(text_piece text, text_piece prefix, bool case_sensitive);
bool starts_with_wide(std::u16string_view text, std::u16string_view prefix, bool case_sensitive);

// Returns true if the text, converted to lower case, equals the literal.
inline bool equals_lower_ascii(text_piece text, text_piece lower_case) {
    return platform::to_lower(text) == lower_case;
}
bool equals_lower_ascii(std::u16string_view text, text_piece lower_case);

inline bool is_ascii_text(text_piece text) {
    return platform::is_ascii(text);
}
inline bool is_ascii_wide(std::u16string_view text) {
    return std::ranges::all_of(text, [](char16_t c) { return c < 0x80; });
}
constexpr char ascii_to_lower(char c) {
    return platform::to_lower(c);
}
constexpr char16_t ascii_to_lower(char16_t c) {
    return platform::to_lower(c);
}
constexpr bool chars_equal_ignoring_case(char16_t a, char16_t b) {
    return ascii_to_lower(a) == ascii_to_lower(b);
}

// Escapes a string for use in a URL. Existing escapes and non-ASCII bytes are left unchanged.
inline std::string url_escape(text_piece text) {
    return plugin_support::url_encode_keep_escapes(text);
}

} // namespace halvesta
