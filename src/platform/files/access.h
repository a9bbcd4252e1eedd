// Who may use a file or folder.
#pragma once

#include <string_view>

namespace platform {

// Lets every user do everything with it, and with what is made inside it later. When that fails, nothing has
// changed.
bool grant_full_access(std::string_view path);

} // namespace platform
