/*
 * Converts text between UTF-16 and numbered code pages with iconv, and guesses the code page of
 * unlabelled bytes with uchardet. UTF-8 is the pivot: from_code_page brings the bytes to UTF-8
 * with convert() and then to UTF-16, and to_code_page goes the opposite way. One table serves both
 * libraries, searched by number for iconv and by name for the detector. The overloads that take a
 * span run the allocating ones and pass the result through fill().
 */
#include "platform/error.h"
#include "platform/text/text.h"

#include <algorithm>
#include <cerrno>
#include <iconv.h>
#include <memory>
#include <uchardet/uchardet.h>

namespace platform {
namespace {

// The names of each code page in iconv and the detector. iconv gets the first name listed for a number.
constexpr struct {
    std::uint32_t number;
    std::string_view name;
} code_pages[] = {
    {ascii_code_page, "ASCII"},
    // East Asia; the detector names the national standards that these extend
    {932, "CP932"},
    {932, "SHIFT_JIS"},
    {gbk_code_page, "CP936"},
    {gbk_code_page, "GB18030"},
    {949, "CP949"},
    {949, "UHC"},
    {949, "EUC-KR"},
    {950, "CP950"},
    {950, "BIG5"},
    {51932, "EUC-JP"},
    // single-byte code pages
    {437, "IBM437"},
    {850, "IBM850"},
    {852, "IBM852"},
    {855, "IBM855"},
    {865, "IBM865"},
    {866, "IBM866"},
    {874, "CP874"},
    {874, "TIS-620"},
    {1250, "WINDOWS-1250"},
    {1251, "WINDOWS-1251"},
    {1252, "WINDOWS-1252"},
    {1253, "WINDOWS-1253"},
    {1254, "WINDOWS-1254"},
    {1255, "WINDOWS-1255"},
    {1256, "WINDOWS-1256"},
    {1257, "WINDOWS-1257"},
    {1258, "WINDOWS-1258"},
    {10007, "MAC-CYRILLIC"},
    {20866, "KOI8-R"},
    {21866, "KOI8-U"},
    {28591, "ISO-8859-1"},
    {28592, "ISO-8859-2"},
    {28593, "ISO-8859-3"},
    {28594, "ISO-8859-4"},
    {28595, "ISO-8859-5"},
    {28596, "ISO-8859-6"},
    {28597, "ISO-8859-7"},
    {28598, "ISO-8859-8"},
    {28599, "ISO-8859-9"},
    {28603, "ISO-8859-13"},
    {28605, "ISO-8859-15"},
};

// The table has no row for either number, so callers test this before iconv_name, which would
// reject both.
bool means_utf8(std::uint32_t code_page) {
    return code_page == 0 || code_page == utf8_code_page;
}

// Returns iconv's name for the code page, or null with the last error set if it is unknown.
const char* iconv_name(std::uint32_t code_page) {
    // The search stops at the first row with the number, so 949 gives "CP949" and the rows "UHC"
    // and "EUC-KR" serve the detector alone. Reordering rows that share a number changes the
    // converter.
    const auto* found =
        std::ranges::find(code_pages, code_page, [](const auto& entry) { return entry.number; });
    // data() ends in a null, as iconv_open needs, because each name views a whole string literal.
    if (found != std::end(code_pages)) return found->name.data();
    set_last_error(invalid_parameter);
    return nullptr;
}

// Used for code page input: after a bad byte the next one gets its own chance to start a
// character.
std::size_t one_byte(std::string_view) {
    return 1;
}

// Finds the next byte that is not a continuation byte (10xxxxxx): C3 A9 61 gives 2. The text must
// start at a character and must not be empty, since the search begins at the second byte.
std::size_t one_utf8_character(std::string_view text) {
    const auto next = std::find_if(text.begin() + 1, text.end(), [](char c) { return (c & 0xC0) != 0x80; });
    return static_cast<std::size_t>(next - text.begin());
}

// Flushes and returns the output that the converter buffered in case the next character combined with it.
std::string flush_converter(iconv_t converter) {
    char buffer[16];
    char* out = buffer;
    std::size_t room = sizeof buffer;
    // A null input makes iconv write out what it holds and return to its initial state, so
    // convert() can go on with the same converter afterwards.
    iconv(converter, nullptr, nullptr, &out, &room);
    return {buffer, out};
}

// Converts the whole text. An unconvertible character, whose size `length` returns, is replaced.
std::optional<std::string> convert(const char* to, const char* from, std::string_view text,
                                   std::string_view replacement, std::size_t (*length)(std::string_view)) {
    const std::unique_ptr<void, int (*)(iconv_t)> converter(iconv_open(to, from), iconv_close);
    // iconv_open reports failure as -1, not null, so testing the pointer itself would miss it.
    if (converter.get() == reinterpret_cast<iconv_t>(-1)) {
        set_last_error(invalid_parameter);
        return std::nullopt;
    }
    std::string result;
    while (!text.empty()) {
        char buffer[1024];
        char* out = buffer;
        std::size_t room = sizeof buffer;
        char* in = const_cast<char*>(text.data()); // iconv only reads it
        std::size_t left = text.size();
        const bool complete = iconv(converter.get(), &in, &left, &out, &room) != static_cast<std::size_t>(-1);
        // Saved at once, because the append below may allocate and change errno.
        const int reason = errno;
        result.append(buffer, out);
        // iconv has moved `in` and `left` past all that it converted, even when it then stopped,
        // so the text now starts at the character that stopped it.
        text.remove_prefix(text.size() - left);
        // E2BIG only means that the buffer is full; the next round goes on with an empty one. An
        // output of 3000 single-byte characters takes rounds of 1024, 1024 and 952.
        if (complete || reason == E2BIG) continue;
        // The held output belongs before the replacement, so it is flushed first. Converting "aЖb"
        // to code page 1252 stops at the second character, adds '?', skips its two bytes and ends
        // as "a?b".
        result += flush_converter(converter.get()).append(replacement);
        text.remove_prefix(reason == EINVAL ? text.size() : length(text)); // EINVAL: truncated input
    }
    // Without this last flush, a final character that the converter still holds would be lost.
    return result += flush_converter(converter.get());
}

template <class Unit>
std::size_t fill(const std::optional<std::basic_string<Unit>>& text, std::span<Unit> out) {
    if (!text) return 0;
    // An empty result counts as a failure because the returned 0 could not be told from one. A
    // text of exactly out.size() units fits, since no terminator is added; a longer one leaves
    // `out` untouched.
    if (text->empty() || text->size() > out.size()) {
        set_last_error(text->empty() ? invalid_parameter : insufficient_buffer);
        return 0;
    }
    std::ranges::copy(*text, out.begin());
    return text->size();
}

} // namespace

std::optional<std::u16string> from_code_page(std::uint32_t code_page, std::string_view text) {
    if (means_utf8(code_page)) return to_utf16(text);
    const char* name = iconv_name(code_page);
    // Checked before the ASCII shortcut, so that an unknown code page fails whatever the text is.
    if (!name) return std::nullopt;
    // Bytes below 0x80 are taken as ASCII in every listed code page, which spares a converter.
    // Empty text also ends here.
    if (is_ascii(text)) return to_utf16(text);
    // convert() appends the replacement as it stands, so it must already be in the target
    // encoding, here UTF-8.
    const auto utf8 = convert("UTF-8", name, text, "\uFFFD", one_byte);
    return utf8 ? std::optional(to_utf16(*utf8)) : std::nullopt;
}

std::optional<std::string> to_code_page(std::uint32_t code_page, std::u16string_view text, char replacement) {
    // Unpaired surrogates become U+FFFD here. A code page that lacks this character then gets
    // `replacement` in its place.
    std::string utf8 = to_utf8(text);
    if (means_utf8(code_page)) return utf8;
    const char* name = iconv_name(code_page);
    if (!name) return std::nullopt;
    if (is_ascii(utf8)) return utf8;
    return convert(name, "UTF-8", utf8, {&replacement, 1}, one_utf8_character);
}

std::size_t from_code_page(std::uint32_t code_page, std::string_view text, std::span<char16_t> out) {
    return fill(from_code_page(code_page, text), out);
}

std::size_t to_code_page(std::uint32_t code_page, std::u16string_view text, std::span<char> out,
                         char replacement) {
    return fill(to_code_page(code_page, text, replacement), out);
}

std::uint32_t detect_code_page(std::string_view text) {
    // ASCII is also valid UTF-8, so it has to be tested first to be reported as itself. Empty text
    // counts as ASCII.
    if (is_ascii(text)) return ascii_code_page;
    if (is_utf8(text)) return utf8_code_page;

    const std::unique_ptr<uchardet, void (*)(uchardet_t)> detector(uchardet_new(), uchardet_delete);
    if (uchardet_handle_data(detector.get(), text.data(), text.size()) != 0) return 0;
    // Tells the detector that no more data follows, so that it settles on a guess before the name
    // is read.
    uchardet_data_end(detector.get());
    const auto* found = std::ranges::find(code_pages, std::string_view(uchardet_get_charset(detector.get())),
                                          [](const auto& entry) { return entry.name; });
    // A charset without a row gives 0, the same as no guess. Passed on to from_code_page, that 0
    // means UTF-8.
    return found != std::end(code_pages) ? found->number : 0;
}

} // namespace platform
