#pragma once

#include "platform/files/path.h"

namespace halvesta {

// Makes a file or folder of an account, if it exists, accessible to its owner alone: they hold the password's
// digest, the proxy's password, and old versions of files from private folders. A failure is only logged,
// since some file systems have no permissions.
void make_private(const platform::path_argument& path);

} // namespace halvesta
