// Notices to the user, as popups beside the task bar.
#pragma once

#include "client/engine/sync_observer.h"
#include "client/notice/notice.h"

#include <memory>
#include <string>

namespace client {

// Shows notices. A click on one posts notice_clicked to the main window, unless it has nothing to open.
class taskbar_notices {
public:
    explicit taskbar_notices(const SyncObserver& windows);
    ~taskbar_notices();

    // Shows a notice for some milliseconds. It replaces the text of such a notice that is on the screen.
    // Returns false if it is not shown, as during a full-screen film.
    bool ShowTaskbarNotify(const QString& title, const QString& body, int milliseconds, bool can_open = true);

    // Shows a notice that stays until it is closed, unless there is one for this cause already. It waits for
    // the end of a full-screen film.
    void show_until_closed(const std::string& cause, const QString& title, const QString& body,
                           bool can_open = true);
    void close(const std::string& cause);

private:
    class implementation;
    std::unique_ptr<implementation> own_;
};

} // namespace client
