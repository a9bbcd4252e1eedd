#pragma once

#include <string>
#include <string_view>

namespace plugin_support {

// The alphabet and padding of RFC 4648, without line breaks.
std::string base64_encode(std::string_view bytes);

// Takes whole groups of four characters and ignores what is left after the last one. Empty when a group holds
// a character that is not base64.
std::string base64_decode(std::string_view text);

} // namespace plugin_support
