/*
 * Converts and validates UTF-8 and UTF-16, and folds and compares ASCII letters. to_utf16 and
 * is_utf8 share one decoder and thus one notion of malformed text: they alternate between
 * ascii_length, which skips a run of ASCII quickly, and first_character, which decodes the one
 * character after it. On a broken character to_utf16 writes the replacement and goes on, while
 * is_utf8 stops. The functions keep no state between calls.
 */
#include "platform/text/text.h"

#include <algorithm>
#include <cstring>

namespace platform {
namespace {

constexpr char32_t replacement_character = 0xFFFD;

// Returns the number of ASCII bytes at the start of the text.
std::size_t ascii_length(std::string_view text) {
    std::size_t i = 0;
    for (std::uint64_t word; i + sizeof word <= text.size(); i += sizeof word) {
        // Copying avoids an unaligned read through a cast pointer.
        std::memcpy(&word, text.data() + i, sizeof word);
        // The mask tests the top bit of all eight bytes, in either byte order. The loop below then
        // finds the exact place: ten ASCII bytes followed by C3 A9 count 8 here and 2 there.
        if (word & 0x8080808080808080) break;
    }
    while (i < text.size() && static_cast<unsigned char>(text[i]) < 0x80) ++i;
    return i;
}

struct character {
    char32_t code;
    std::size_t length; // if malformed, the bytes before the first invalid one, at least one
    bool broken;
};

// Decodes the first character of a text that does not start with ASCII.
character first_character(std::string_view text) {
    const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
    const unsigned char lead = byte(0);
    // C0 and C1 could only begin overlong forms, and F5 and above would exceed U+10FFFF. They get
    // length 1 and are broken, as is a continuation byte in the lead's place.
    const std::size_t length = lead >= 0xC2 && lead <= 0xDF   ? 2
                               : lead >= 0xE0 && lead <= 0xEF ? 3
                               : lead >= 0xF0 && lead <= 0xF4 ? 4
                                                              : 1;
    if (length == 1) return {replacement_character, 1, true};

    // The limits on the second byte exclude overlong forms, surrogates and values above U+10FFFF.
    unsigned char low = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    unsigned char high = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    // Keeps the payload bits of the lead: the mask is 0x1F, 0x0F or 0x07 for a length of 2, 3 or
    // 4.
    char32_t code = lead & (0x7F >> length);
    for (std::size_t i = 1; i < length; ++i) {
        // The offending byte is not consumed, as it may start a character itself: E2 82 41 gives
        // one replacement for two bytes, then 'A'. A text that ends too early is broken in the
        // same way.
        if (i == text.size() || byte(i) < low || byte(i) > high) return {replacement_character, i, true};
        code = code << 6 | (byte(i) & 0x3F);
        // Only the second byte has special limits; later ones may be any continuation byte.
        low = 0x80;
        high = 0xBF;
    }
    return {code, length, false};
}

constexpr bool is_surrogate(char16_t unit) {
    return (unit & 0xF800) == 0xD800;
}

// Writes one to four bytes and returns the position after them; the caller provides the room.
// U+20AC becomes E2 82 AC.
char* write_utf8(char32_t code, char* out) {
    const auto rest = [code](int shift) { return static_cast<char>(0x80 | (code >> shift & 0x3F)); };
    if (code < 0x80) {
        *out++ = static_cast<char>(code);
    } else if (code < 0x800) {
        *out++ = static_cast<char>(0xC0 | code >> 6);
        *out++ = rest(0);
    } else if (code < 0x10000) {
        *out++ = static_cast<char>(0xE0 | code >> 12);
        *out++ = rest(6);
        *out++ = rest(0);
    } else {
        *out++ = static_cast<char>(0xF0 | code >> 18);
        *out++ = rest(12);
        *out++ = rest(6);
        *out++ = rest(0);
    }
    return out;
}

} // namespace

std::u16string to_utf16(std::string_view utf8) {
    // An ASCII byte or a malformed sequence, which has at least one byte, gives one unit, and only
    // a four-byte character gives two.
    std::u16string result(utf8.size(), u'\0'); // never more units than bytes
    char16_t* out = result.data();
    while (true) {
        const std::size_t ascii = ascii_length(utf8);
        out = std::copy_n(utf8.data(), ascii, out);
        utf8.remove_prefix(ascii);
        if (utf8.empty()) break;

        const character next = first_character(utf8);
        // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000 that surrogates leave out.
        // U+1F600 gives D7C0 + 7D = D83D, then DC00 | 200 = DE00.
        if (next.code >= 0x10000) {
            *out++ = static_cast<char16_t>(0xD7C0 + (next.code >> 10));
            *out++ = static_cast<char16_t>(0xDC00 | (next.code & 0x3FF));
        } else {
            *out++ = static_cast<char16_t>(next.code);
        }
        // The length is at least 1 even for a broken character, so the loop always advances.
        utf8.remove_prefix(next.length);
    }
    result.resize(static_cast<std::size_t>(out - result.data()));
    return result;
}

std::string to_utf8(std::u16string_view utf16) {
    std::size_t size = 0;
    // Counts one, two or three bytes for a unit. A lone surrogate needs its three for U+FFFD, and
    // a pair is counted as six but written as four, so write_utf8 cannot run past the end.
    for (const char16_t unit : utf16) size += 1 + (unit >= 0x80) + (unit >= 0x800);
    std::string result(size, '\0'); // too long by two for each pair of surrogates
    if (size == utf16.size()) {     // all ASCII
        std::ranges::transform(utf16, result.begin(), [](char16_t unit) { return static_cast<char>(unit); });
        return result;
    }
    char* out = result.data();
    for (std::size_t i = 0; i < utf16.size(); ++i) {
        char32_t code = utf16[i];
        if (is_surrogate(utf16[i])) {
            // A pair needs a high half with a low half right after it. A low half that comes
            // first, or a high half at the end, becomes U+FFFD.
            const bool pair = code < 0xDC00 && i + 1 < utf16.size() && (utf16[i + 1] & 0xFC00) == 0xDC00;
            // The increment consumes the low half as well. D83D DE00 gives 0x10000 + (0x3D << 10 |
            // 0x200) = U+1F600.
            code = pair ? 0x10000 + ((code & 0x3FF) << 10 | (utf16[++i] & 0x3FF)) : replacement_character;
        }
        out = write_utf8(code, out);
    }
    result.resize(static_cast<std::size_t>(out - result.data()));
    return result;
}

bool is_ascii(std::string_view text) {
    return ascii_length(text) == text.size();
}

bool is_utf8(std::string_view text) {
    while (true) {
        text.remove_prefix(ascii_length(text));
        if (text.empty()) return true;
        const character next = first_character(text);
        // A text cut off in the middle of a character is rejected here too.
        if (next.broken) return false;
        text.remove_prefix(next.length);
    }
}

std::string to_lower(std::string_view text) {
    std::string result(text);
    // Bytes of 0x80 and above pass unchanged, so UTF-8 stays intact and the length is kept.
    std::ranges::transform(result, result.begin(), [](char c) { return to_lower(c); });
    return result;
}

int compare_ignoring_case(std::string_view a, std::string_view b) {
    const std::size_t common = std::min(a.size(), b.size());
    std::size_t i = 0;
    // Fast path: the names in a folder often share a prefix.
    while (common - i >= 8 && std::memcmp(a.data() + i, b.data() + i, 8) == 0) i += 8;
    for (; i < common; ++i) {
        // Unsigned, so that non-ASCII bytes sort after ASCII even where char is signed. Folding to
        // lower case puts '_' (5F) before 'A' (61 when folded).
        const auto left = static_cast<unsigned char>(to_lower(a[i]));
        const auto right = static_cast<unsigned char>(to_lower(b[i]));
        if (left != right) return left < right ? -1 : 1;
    }
    // When one text is a prefix of the other, the shorter sorts first.
    return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

bool equal_ignoring_case(std::string_view a, std::string_view b) {
    return a.size() == b.size() && compare_ignoring_case(a, b) == 0;
}

} // namespace platform
