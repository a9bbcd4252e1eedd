// Encrypted strings for the stores: whole AES-128 blocks that include the string's length.
#pragma once

#include <string>
#include <string_view>

namespace plugin_support {

// Encrypts the text with the first 16 bytes of `key`, zero-padded. Returns an empty string for an empty text.
std::string seal_string(std::string_view text, std::string_view key);

// Decrypts a sealed string. Returns an empty string if it is malformed. A wrong key is not always detected.
std::string open_string(std::string_view sealed, std::string_view key);

} // namespace plugin_support
