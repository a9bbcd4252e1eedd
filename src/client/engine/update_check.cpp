#include "client/engine/update_check.h"

namespace client {

void start_update_check(IUpdateCtrl* control, platform::handle main_window) {
    if (!control) return;
    control->SetMainWindow(static_cast<std::intptr_t>(main_window));
    std::int32_t installs = 0;
    control->CheckPendingInstall(&installs);
    if (!installs) control->StartUpdate(update_mode::automatic);
}

} // namespace client
