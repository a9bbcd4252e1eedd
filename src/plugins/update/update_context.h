#pragma once

#include "interfaces/servers/update_ctrl.h"
#include "platform/handle.h"
#include "plugin_support/files/folders.h"
#include "plugins/update/settings_file.h"

#include <atomic>
#include <mutex>

namespace quorel {

// What the program has told the update control. Thread-safe.
class update_context {
public:
    std::atomic<update_mode> last_mode = update_mode::automatic; // that StartUpdate was called with
    std::atomic<platform::handle> main_window = platform::handle::none;

    settings_file settings() const {
        const std::lock_guard guard(lock_);
        return settings_;
    }
    // The path ends with a backslash.
    void set_data_directory(const std::string& folder) {
        const std::lock_guard guard(lock_);
        settings_ = settings_file(folder);
    }

private:
    mutable std::mutex lock_;
    settings_file settings_{plugin_support::get_app_data_dir(true, false)};
};

} // namespace quorel
