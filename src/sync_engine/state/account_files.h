// Helpers for the files in an account's folder, which hold its password's digest and the proxy's password.
#pragma once

#include <string_view>

namespace halvesta {

// Makes a file or folder, if it exists, accessible to its owner alone. A failure is only logged: some file
// systems have no permissions.
void make_private(std::string_view path);

// Logs "cannot ACTION PATH" with the reason in platform::last_error().
void log_file_error(std::string_view action, std::string_view path);

} // namespace halvesta
