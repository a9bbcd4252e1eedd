#include "plugin_support/url/url_codec.h"

#include "platform/text/text.h"
#include "plugin_support/text/character_iterator.h"
#include "plugin_support/text/charset.h"
#include "plugin_support/text/hex.h"

#include <memory>

namespace plugin_support {
namespace {

bool is_escape(std::string_view text, std::size_t at) {
    return text[at] == '%' && text.size() - at > 2 && is_hex_digit(text[at + 1]) &&
           is_hex_digit(text[at + 2]);
}

void append_escaped(char c, std::string& out) {
    out.append("%").append(byte_to_hex(static_cast<std::uint8_t>(c)));
}

void append_encoded(std::string_view text, std::size_t at, std::string& out) {
    if (url_char_needs_escape(text[at]) && !is_escape(text, at))
        append_escaped(text[at], out);
    else
        out += text[at];
}

enum class reserved { decode, keep };

std::string decode(std::string_view text, reserved how) {
    std::string out;
    out.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (is_escape(text, i)) {
            const char c =
                static_cast<char>(hex_digit_value(text[i + 1]) << 4 | hex_digit_value(text[i + 2]));
            if (how == reserved::decode || !is_url_reserved_char(c)) {
                out += c;
                i += 2;
                continue;
            }
        }
        out += text[i];
    }
    return out;
}

std::unique_ptr<character_iterator> characters_of(const std::string& text, std::uint32_t code_page) {
    const int length = static_cast<int>(text.size());
    if (code_page == 0 || code_page == platform::utf8_code_page)
        return std::make_unique<utf_8_decoder>(text.data(), length);
    return std::make_unique<common_char_iterator>(code_page, text.data(), length);
}

} // namespace

std::string url_decode(std::string_view text) {
    return decode(text, reserved::decode);
}

std::string url_normalize_path(std::string_view text) {
    return decode(text, reserved::keep);
}

std::string url_encode_keep_escapes(std::string_view text) {
    std::string out;
    for (std::size_t i = 0; i < text.size(); ++i) append_encoded(text, i, out);
    return out;
}

std::string url_encode_reserved(std::string_view text) {
    std::string out;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (is_url_reserved_char(text[i]))
            append_escaped(text[i], out);
        else
            append_encoded(text, i, out);
    }
    return out;
}

std::string url_encode(const std::string& text, std::uint32_t code_page) {
    std::string out;
    try {
        const auto characters = characters_of(text, code_page);
        characters->reset();
        std::size_t at = 0;
        while (!characters->at_end()) {
            const int length = characters->next();
            if (length < 1) break;
            if (length == 1) append_encoded(text, at, out);
            for (int i = 0; length > 1 && i < length; ++i) append_escaped(text[at + i], out);
            at += length;
        }
        // A letter and its separate accent byte may count as one character; then bytes are left over.
        for (; at < text.size() && text[at] != '\0'; ++at) append_encoded(text, at, out);
    } catch (const std::runtime_error&) {
        return text;
    }
    return out;
}

std::string url_encode_detected(const std::string& text) {
    return url_encode(text, detect_code_page(text));
}

std::string url_encode_utf8(const std::string& text) {
    return url_encode(to_utf8(text), platform::utf8_code_page);
}

} // namespace plugin_support
