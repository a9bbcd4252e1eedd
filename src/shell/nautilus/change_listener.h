#pragma once

#include <functional>
#include <gio/gio.h>
#include <string>
#include <vector>

namespace nautilus {

// Listens on the session's bus, for as long as Nautilus runs. Both functions are called on the main loop's
// thread.
struct change_listener {
    std::function<void()> on_program_changed; // Norvek has started or ended; also called at first
    std::function<void(const std::vector<std::string>& paths)> on_changes; // none stands for everything

    void start(); // without a bus, nothing is ever heard
};

} // namespace nautilus
