#pragma once

#include "client/program.h"
#include "client/start/application.h"

#include <string_view>

namespace client {

// Creates the main window, logs in or shows the package wizard, and runs the event loop until the program is
// to end.
exit_code Run(application& gui, program& norvek, std::string_view arguments);

// Replaces this process by a new Norvek. Returns only if that fails.
void RestartSelf();

} // namespace client
