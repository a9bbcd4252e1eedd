/*
 * Opens notices, keeps track of them until they end, and holds back those that must not cover a
 * full-screen program. Notices with a display time share one object, whose texts are replaced,
 * while those that stay have one object for each cause. Each open notice is in open_, and staying_
 * and SharedNotifyWnd_ point to some of the same objects. Its `ended` function clears all three,
 * so no pointer is left to a notice that has ended. A staying notice that has to wait is kept as a
 * call in waiting_, which a timer repeats.
 */
#include "client/notice/taskbar_notify.h"

#include "client/messages.h"
#include "client/notice/desktop_notification.h"
#include "client/notice/full_screen.h"
#include "client/notice/notify_window.h"
#include "platform/threads/clock.h"

#include <QGuiApplication>
#include <QTimer>
#include <map>
#include <vector>

namespace client {
namespace {

constexpr int film_check_period = 60'000; // in milliseconds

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
    explicit implementation(const SyncObserver& windows) : windows_(windows) {
        after_film_.setSingleShot(true);
        after_film_.callOnTimeout([this] {
            // The map is emptied before the calls, as each may put itself back and start the timer
            // again while the film still runs.
            for (const auto& [cause, show] : std::exchange(waiting_, {})) show();
        });
    }
    ~implementation() {
        // Those that have ended are no longer in the list.
        for (notice* const each : open_) delete each;
    }

    bool ShowTaskbarNotify(const QString& title, const QString& body, int milliseconds, bool can_open) {
        if (IsFullScreenAppRunning()) return false;
        // The time counts only if this opens a new notice; one that is on the screen already keeps
        // its own.
        notice* const shown = GetSharedNotifyWnd(milliseconds);
        if (!shown) return false;
        set(*shown, title, body, can_open);
        return true;
    }

    void show_until_closed(const std::string& cause, const QString& title, const QString& body,
                           bool can_open) {
        if (staying_.contains(cause)) return;
        if (IsFullScreenAppRunning()) {
            // The texts are copied, as the call is made long after this one returns. A later
            // notice for the same cause takes the place of the waiting one.
            waiting_[cause] = [=, this] { show_until_closed(cause, title, body, can_open); };
            return after_film_.start(platform::real_time(film_check_period));
        }
        notice* const shown = open(notice::until_closed);
        if (!shown) return;
        // Entered before the texts are set, so that `ended` can find it from then on.
        staying_.emplace(cause, shown);
        set(*shown, title, body, can_open);
    }

    void close(const std::string& cause) {
        // A notice may still be waiting, and would otherwise appear after its cause is gone.
        waiting_.erase(cause);
        if (const auto found = staying_.find(cause); found != staying_.end()) found->second->Hide();
    }

private:
    // Returns the notice that all with a display time share while it is on the screen.
    notice* GetSharedNotifyWnd(int milliseconds) {
        // Stays null if no notice can be made, so the next call tries again.
        if (!SharedNotifyWnd_) SharedNotifyWnd_ = open(milliseconds);
        return SharedNotifyWnd_;
    }

    notice* open(int milliseconds) {
        notice* const shown = create_notice(milliseconds);
        if (!shown) return nullptr;
        shown->ended = [this, shown] {
            std::erase(open_, shown);
            std::erase_if(staying_, [&](const auto& each) { return each.second == shown; });
            if (shown == SharedNotifyWnd_) SharedNotifyWnd_ = nullptr;
        };
        open_.push_back(shown);
        return shown;
    }

    void set(notice& shown, const QString& title, const QString& body, bool can_open) const {
        shown.SetTexts(title, body);
        // A shared notice may still have the function of its previous text, which must not answer
        // a click on one that opens nothing.
        shown.clicked = nullptr;
        if (can_open)
            shown.clicked = [this, stays = &shown != SharedNotifyWnd_] {
                // The window handle is read at the click, not when the notice is made. `first`
                // tells whether the notice was one that stays.
                platform::post_window_message(windows_.MainWindowHandle,
                                              {.number = notice_clicked, .first = stays});
            };
    }

    // Must outlive this object.
    const SyncObserver& windows_;
    std::vector<notice*> open_;
    std::map<std::string, notice*> staying_;               // some of them, by cause
    notice* SharedNotifyWnd_ = nullptr;                    // one of them, or null
    std::map<std::string, std::function<void()>> waiting_; // until no film fills the screen, by cause
    QTimer after_film_;
};

taskbar_notices::taskbar_notices(const SyncObserver& windows)
    : own_(std::make_unique<implementation>(windows)) {}

// Defined here, where `implementation` is complete, as unique_ptr needs that to delete it.
taskbar_notices::~taskbar_notices() = default;

bool taskbar_notices::ShowTaskbarNotify(const QString& title, const QString& body, int milliseconds,
                                        bool can_open) {
    return own_->ShowTaskbarNotify(title, body, milliseconds, can_open);
}

void taskbar_notices::show_until_closed(const std::string& cause, const QString& title, const QString& body,
                                        bool can_open) {
    own_->show_until_closed(cause, title, body, can_open);
}

void taskbar_notices::close(const std::string& cause) {
    own_->close(cause);
}

} // namespace client
