#include "client/notice/taskbar_notify.h"

#include "client/messages.h"
#include "client/notice/desktop_notification.h"
#include "client/notice/full_screen.h"
#include "client/notice/notify_window.h"
#include "client/text/locale.h"

#include <QGuiApplication>
#include <algorithm>
#include <vector>

namespace client {
namespace {

// Returns null if there is nowhere to show a notice.
notice* create_notice(int milliseconds) {
    // Wayland lets no program place its windows.
    if (QGuiApplication::platformName().startsWith("wayland")) {
        const QDBusConnection bus = QDBusConnection::sessionBus();
        return bus.isConnected() ? new desktop_notification(bus, milliseconds) : nullptr;
    }
    return new CTaskbarNotifyWnd(milliseconds);
}

} // namespace

class taskbar_notices::implementation {
public:
    explicit implementation(const SyncObserver& windows) : windows_(windows) {}
    ~implementation() {
        for (notice* const each : open_) delete each;
    }

    bool ShowTaskbarNotify(const QString& title, const QString& body, int milliseconds, bool can_open) {
        if (IsFullScreenAppRunning()) return false;
        notice* shown = nullptr;
        if (milliseconds == until_closed) {
            constexpr int disk_full = 283, no_space = 284;
            if (find(LoadLocaleString(no_space)) || find(LoadLocaleString(disk_full))) return false;
            shown = open(milliseconds);
        } else {
            shown = GetSharedNotifyWnd(milliseconds);
        }
        if (!shown) return false;
        shown->SetTexts(title, body);
        shown->clicked = nullptr;
        if (can_open)
            shown->clicked = [this, stays = milliseconds == until_closed] {
                platform::post_window_message(windows_.MainWindowHandle,
                                              {.number = notice_clicked, .first = stays});
            };
        return true;
    }

    void close(const QString& title) {
        if (notice* const shown = find(title)) shown->Hide();
    }

private:
    // Returns the notice that all with a display time share while it is on the screen.
    notice* GetSharedNotifyWnd(int milliseconds) {
        if (!SharedNotifyWnd_) SharedNotifyWnd_ = open(milliseconds);
        return SharedNotifyWnd_;
    }

    notice* open(int milliseconds) {
        notice* const shown = create_notice(milliseconds);
        if (!shown) return nullptr;
        shown->ended = [this, shown] {
            std::erase(open_, shown);
            if (shown == SharedNotifyWnd_) SharedNotifyWnd_ = nullptr;
        };
        open_.push_back(shown);
        return shown;
    }

    notice* find(const QString& title) const {
        const auto found = std::ranges::find(open_, title, &notice::title);
        return found == open_.end() ? nullptr : *found;
    }

    const SyncObserver& windows_;
    std::vector<notice*> open_;
    notice* SharedNotifyWnd_ = nullptr; // one of them, or null
};

taskbar_notices::taskbar_notices(const SyncObserver& windows)
    : own_(std::make_unique<implementation>(windows)) {}

taskbar_notices::~taskbar_notices() = default;

bool taskbar_notices::ShowTaskbarNotify(const QString& title, const QString& body, int milliseconds,
                                        bool can_open) {
    return own_->ShowTaskbarNotify(title, body, milliseconds, can_open);
}

void taskbar_notices::close(const QString& title) {
    own_->close(title);
}

} // namespace client
