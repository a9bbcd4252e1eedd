// Helpers for strings and for the lines of text protocols.
#pragma once

#include "platform/text/text.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace plugin_support {

// Case conversion covers A to Z only.
std::string to_upper(std::string_view text);
using platform::to_lower;

// Returns true if the text contains a multi-byte character.
bool has_multibyte_chars(const void* bytes, std::uint32_t length);
bool string_has_multibyte_chars(std::string_view text);

// Splits the text at every delimiter. Empty fields are kept, except after the last delimiter.
void split_string(std::string_view text, char delimiter, std::vector<std::string>& out);

// Finds the first CR LF and stores the position of its CR. Returns false if there is none.
bool find_crlf(const char* bytes, std::size_t length, std::size_t& position);

// Parses the last line of an FTP reply, such as "220 Ready". Returns false for any other line, such as the
// continuation line "220-Welcome".
bool parse_reply_line(const char* line, std::size_t length, int& code, std::string& text);

} // namespace plugin_support
