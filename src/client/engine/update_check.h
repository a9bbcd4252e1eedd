#pragma once

#include "interfaces/servers/update_ctrl.h"
#include "platform/handle.h"

namespace client {

// Lets the update control install an update that is waiting, and else look for one. It may close the main
// window, now or later. Does nothing if the host has no update control.
void start_update_check(IUpdateCtrl* control, platform::handle main_window);

} // namespace client
