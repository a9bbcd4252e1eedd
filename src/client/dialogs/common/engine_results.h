// Receiving the engine's answers in a dialog.
#pragma once

#include "client/engine/sync_observer.h"
#include "platform/ipc/window.h"

#include <functional>

namespace client {

// While it exists, the results of log-ins go to a dialog in place of the main window.
class login_results {
public:
    // `dialog` says whose they are. `receive` gets the code of each result, on the GUI thread.
    login_results(SyncObserver& observer, ui_mode dialog, std::function<void(int code)> receive);
    ~login_results();
    login_results(const login_results&) = delete;
    login_results& operator=(const login_results&) = delete;

private:
    SyncObserver& observer_;
    const platform::unique_handle window_;
    std::atomic<platform::handle>& receiver_;
};

// Returns the text that says why a log-in has failed, or 0 for a result that is no failure.
std::uint32_t login_error(int code);

// While it exists, the results of registrations go to a dialog. Otherwise they are dropped.
class register_results {
public:
    register_results(SyncObserver& observer, std::function<void(int code)> receive);
    ~register_results();
    register_results(const register_results&) = delete;
    register_results& operator=(const register_results&) = delete;

private:
    SyncObserver& observer_;
    const platform::unique_handle window_;
};

} // namespace client
