// Notices to the user, as popups beside the task bar.
#pragma once

#include "client/engine/sync_observer.h"
#include "client/notice/notice.h"

#include <memory>

namespace client {

// Shows notices. A click on one posts notice_clicked to the main window, unless it has nothing to open.
class taskbar_notices {
public:
    static constexpr int until_closed = notice::until_closed;

    explicit taskbar_notices(const SyncObserver& windows);
    ~taskbar_notices();

    // Shows a notice for some milliseconds, or until_closed. It replaces the text of a notice that is on the
    // screen. Returns false if it is not shown, as during a full-screen film.
    bool ShowTaskbarNotify(const QString& title, const QString& body, int milliseconds, bool can_open = true);

    // Closes the notice with this title that stays until it is closed.
    void close(const QString& title);

private:
    class implementation;
    std::unique_ptr<implementation> own_;
};

} // namespace client
