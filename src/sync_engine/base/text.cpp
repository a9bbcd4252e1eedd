/*
 * Trims strings and compares them without regard to ASCII case, for narrow and wide text. The
 * trimming functions share one template and differ only in the character type and the set they
 * pass to it.
 */
#include "sync_engine/base/text.h"

#include "plugin_support/text/no_case.h"

namespace halvesta {
namespace {

constexpr text_piece blanks = "\t\n\v\f\r ";
constexpr std::u16string_view wide_blanks =
    u"\t\n\v\f\r \u0085\u00A0\u1680\u180E\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200A"
    u"\u200C\u2028\u2029\u202F\u205F\u3000";

// For "  ab " with trim_both, first is 2 and end is 4, so out becomes "ab" and the result is 3.
// With trim_start alone, end stays 5, out is "ab " and the result is 1.
template <class Char>
int trim(std::basic_string_view<Char> text, std::basic_string_view<Char> set, trim_ends ends,
         std::basic_string<Char>& out) {
    const std::size_t length = text.size();
    const std::size_t first = ends & trim_start ? std::min(text.find_first_not_of(set), length) : 0;
    const std::size_t end = ends & trim_end ? text.find_last_not_of(set) + 1 : length; // npos + 1 is 0
    if (first >= end) {
        out.clear();
        return length == 0 ? 0 : ends;
    }
    // The new string is complete before out is replaced, so text may be a view of out.
    out = std::basic_string<Char>(text.substr(first, end - first));
    return (first > 0 ? trim_start : 0) | (end < length ? trim_end : 0);
}

} // namespace

int trim_by_set(text_piece text, text_piece set, trim_ends ends, std::string& out) {
    return trim(text, set, ends, out);
}

int trim_by_set(std::u16string_view text, std::u16string_view set, trim_ends ends, std::u16string& out) {
    return trim(text, set, ends, out);
}

int trim_blanks(text_piece text, trim_ends ends, std::string& out) {
    return trim(text, blanks, ends, out);
}

int trim_blanks(std::u16string_view text, trim_ends ends, std::u16string& out) {
    return trim(text, wide_blanks, ends, out);
}

bool starts_with_ascii(text_piece text, text_piece prefix, bool case_sensitive) {
    // A text shorter than the prefix is passed whole, as substr stops at its end.
    return case_sensitive ? text.starts_with(prefix)
                          : platform::equal_ignoring_case(text.substr(0, prefix.size()), prefix);
}

bool starts_with_wide(std::u16string_view text, std::u16string_view prefix, bool case_sensitive) {
    return case_sensitive ? text.starts_with(prefix)
                          : plugin_support::equals_no_case_w(text.substr(0, prefix.size()), prefix);
}

bool equals_lower_ascii(std::u16string_view text, text_piece lower_case) {
    // Only the text is folded, so a capital in lower_case never matches; different lengths are
    // unequal.
    return std::ranges::equal(
        text, lower_case, {}, [](char16_t c) { return ascii_to_lower(c); },
        [](char c) { return static_cast<char16_t>(c); });
}

} // namespace halvesta
