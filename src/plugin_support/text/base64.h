#pragma once

#include <string>
#include <string_view>

namespace plugin_support {

// Encodes with the alphabet and padding of RFC 4648, without line breaks.
std::string base64_encode(std::string_view bytes);

// Decodes whole groups of four characters and ignores any remainder. Returns an empty string if a group
// contains a character that is not base64.
std::string base64_decode(std::string_view text);

} // namespace plugin_support
