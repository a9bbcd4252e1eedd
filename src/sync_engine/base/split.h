// Texts cut into pieces, which are added to the caller's list. A text without a separator is one piece, and
// an empty piece counts.
#pragma once

#include "sync_engine/base/text.h"

#include <utility>
#include <vector>

namespace halvesta {

// The pieces lose the white space at their ends.
void split_string_trimmed(text_piece text, char separator, std::vector<std::string>& out);
void split_string_trimmed(std::u16string_view text, char16_t separator, std::vector<std::u16string>& out);
void split_string_at_text(text_piece text, text_piece separator, std::vector<std::string>& out);
void split_string_at_text(std::u16string_view text, std::u16string_view separator,
                          std::vector<std::u16string>& out);

// The pieces stay as they are.
void split_string_untrimmed(text_piece text, char separator, std::vector<std::string>& out);
void split_string_untrimmed(std::u16string_view text, char16_t separator, std::vector<std::u16string>& out);

// Cuts "key=value" at the first run of delimiters. False when there is none, or nothing behind it: then there
// is no value.
bool split_key_value(text_piece line, char delimiter, std::string& key, std::vector<std::string>& values);

// Cuts "a=1,b=2" into pairs. False when one of them was no pair; it is listed with an empty value.
bool parse_key_value_list(text_piece line, char key_value_delimiter, char pair_delimiter,
                          std::vector<std::pair<std::string, std::string>>& out);

} // namespace halvesta
