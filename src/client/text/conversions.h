// The wording of sizes, percentages and paths. The program shares it with its page in the file manager.
#pragma once

#include "shell/common/conversions.h"

namespace client {

using shell::FormatPercent;
using shell::FormatSize;
using shell::shown_path;
using shell::to_qstring;
using shell::to_utf8;

} // namespace client
