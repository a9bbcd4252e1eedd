// Small work on texts and on the lines of text protocols.
#pragma once

#include "platform/text/text.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace plugin_support {

// Letter case is that of A to Z.
std::string to_upper(std::string_view text);
using platform::to_lower;

// Whether some characters of the text take more than one byte.
bool has_multibyte_chars(const void* bytes, std::uint32_t length);
bool string_has_multibyte_chars(std::string_view text);

// Cuts the text at every delimiter. Empty fields count, except behind the last delimiter.
void split_string(std::string_view text, char delimiter, std::vector<std::string>& out);

// Finds the end of the first line: where the carriage return before a line feed stands.
bool find_crlf(const char* bytes, std::size_t length, std::size_t& position);

// Takes "220 Ready" apart, the last line of an FTP server's reply. False for any other line, such as
// "220-Welcome", which others follow.
bool parse_reply_line(const char* line, std::size_t length, int& code, std::string& text);

} // namespace plugin_support
