// Checks of the account names and passwords that users enter. Texts are UTF-8.
#pragma once

#include <string_view>

namespace client {

// Returns true for letters and digits of ASCII, and for "-", ".", "@" and "_".
bool IsAccountNameChar(char c);
// Returns true for an e-mail address that can be an account's name.
bool IsValidEmail(std::string_view text);
bool IsValidPassword(std::string_view text);

} // namespace client
