// Texts sealed for the stores: whole AES-128 blocks that carry the text's length.
#pragma once

#include <string>
#include <string_view>

namespace plugin_support {

// The key is the first 16 bytes of the key text, with zeros for those it lacks. An empty text stays empty.
std::string seal_string(std::string_view text, std::string_view key);

// Empty for what is no sealed text. A wrong key is not always noticed.
std::string open_string(std::string_view sealed, std::string_view key);

} // namespace plugin_support
