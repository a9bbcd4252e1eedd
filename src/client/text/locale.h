// The texts that users see. The program shares them with its page in the file manager.
#pragma once

#include "shell/common/locale.h"

namespace client {

using shell::CLocaleModule;
using shell::FormatLocaleString;
using shell::LoadLocaleString;

} // namespace client
