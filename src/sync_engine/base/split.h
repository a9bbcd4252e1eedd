// Splitting strings into pieces, which are appended to the caller's list. A string without a separator is one
// piece, and empty pieces are kept.
#pragma once

#include "sync_engine/base/text.h"

#include <utility>
#include <vector>

namespace halvesta {

// These trim white space from each piece.
void split_string_trimmed(text_piece text, char separator, std::vector<std::string>& out);
void split_string_trimmed(std::u16string_view text, char16_t separator, std::vector<std::u16string>& out);
void split_string_at_text(text_piece text, text_piece separator, std::vector<std::string>& out);
void split_string_at_text(std::u16string_view text, std::u16string_view separator,
                          std::vector<std::u16string>& out);

// These do not trim.
void split_string_untrimmed(text_piece text, char separator, std::vector<std::string>& out);
void split_string_untrimmed(std::u16string_view text, char16_t separator, std::vector<std::u16string>& out);

// Splits "key=value" at the first run of delimiters. Returns false, with no value, if there is no delimiter
// or nothing after it.
bool split_key_value(text_piece line, char delimiter, std::string& key, std::vector<std::string>& values);

// Splits "a=1,b=2" into pairs. Returns false if an item is not a pair; it is then listed with an empty value.
bool parse_key_value_list(text_piece line, char key_value_delimiter, char pair_delimiter,
                          std::vector<std::pair<std::string, std::string>>& out);

} // namespace halvesta
