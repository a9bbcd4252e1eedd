/*
 * Cuts text into owned strings at a separator and builds key-value parsing on top of that. The
 * public splitters forward to one template for both character types, and parse_key_value_list
 * first splits a line into items, then passes each non-empty one to split_key_value.
 */
#include "sync_engine/base/split.h"

#include "platform/assertion.h"

namespace halvesta {
namespace {

template <class Char>
void split(std::basic_string_view<Char> text, std::basic_string_view<Char> separator, bool trimmed,
           std::vector<std::basic_string<Char>>& out) {
    // An empty separator would be found at position 0 every time, and the loop would never
    // advance.
    if (separator.empty()) platform::fail("A text cannot be split at nothing");
    for (;;) {
        const std::size_t end = text.find(separator);
        // Without a further separator `end` is npos and the piece is the whole rest, so "a,,b"
        // gives "a", "" and "b", and "a," gives "a" and "".
        std::basic_string<Char>& piece = out.emplace_back(text.substr(0, end));
        if (trimmed) trim_blanks(piece, trim_both, piece);
        if (end == text.npos) return;
        text.remove_prefix(end + separator.size());
    }
}

} // namespace

void split_string_trimmed(text_piece text, char separator, std::vector<std::string>& out) {
    split(text, {&separator, 1}, true, out);
}

void split_string_trimmed(std::u16string_view text, char16_t separator, std::vector<std::u16string>& out) {
    split(text, {&separator, 1}, true, out);
}

void split_string_at_text(text_piece text, text_piece separator, std::vector<std::string>& out) {
    split(text, separator, true, out);
}

void split_string_at_text(std::u16string_view text, std::u16string_view separator,
                          std::vector<std::u16string>& out) {
    split(text, separator, true, out);
}

void split_string_untrimmed(text_piece text, char separator, std::vector<std::string>& out) {
    split(text, {&separator, 1}, false, out);
}

void split_string_untrimmed(std::u16string_view text, char16_t separator, std::vector<std::u16string>& out) {
    split(text, {&separator, 1}, false, out);
}

bool split_key_value(text_piece line, char delimiter, std::string& key, std::vector<std::string>& values) {
    // Both outputs are cleared first, so `line` must not refer to their contents.
    key.clear();
    values.clear();
    const std::size_t end = line.find(delimiter);
    if (end == line.npos) return false;
    key = line.substr(0, end);
    // Skips the whole run of delimiters but leaves later ones in the value: "k==v" gives "v", and
    // "a=b=c" gives "b=c". For "k=" the key is already set when false is returned.
    const std::size_t value = line.find_first_not_of(delimiter, end);
    if (value == line.npos) return false;
    values.emplace_back(line.substr(value));
    return true;
}

bool parse_key_value_list(text_piece line, char key_value_delimiter, char pair_delimiter,
                          std::vector<std::pair<std::string, std::string>>& out) {
    out.clear();
    std::vector<std::string> pairs, values;
    split_string_trimmed(line, pair_delimiter, pairs);
    bool all_good = true;
    for (const std::string& pair : pairs) {
        // Empty items, as in "a=1,,b=2" or after a final delimiter, are skipped and do not count
        // as errors.
        if (pair.empty()) continue;
        std::string key;
        all_good &= split_key_value(pair, key_value_delimiter, key, values);
        // A bad item does not end the loop. "b=" is listed as "b" with an empty value, while "b"
        // without a delimiter has an empty key too. Only whole items are trimmed, so "a = 1"
        // yields "a " and " 1".
        out.emplace_back(key, values.empty() ? "" : values.front());
    }
    return all_good;
}

} // namespace halvesta
