// The desktop's permission to come to the front.
#pragma once

#include <string>

namespace client {

// With a click that Norvek answers, the desktop may give it a token. It lets one window come to the front:
// the next that Norvek shows or raises, or the first of a program that it starts. Without one, a window may
// stay behind the others.
void set_activation_token(const std::string& token);
// Returns the token, or an empty text if there is none, and keeps it from whatever is opened later.
std::string take_activation_token();

} // namespace client
