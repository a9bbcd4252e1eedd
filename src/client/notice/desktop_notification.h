// Notices that the desktop shows, for desktops on which a program cannot place its own windows.
#pragma once

#include "client/notice/notice.h"

#include <QDBusConnection>
#include <QDBusServiceWatcher>

namespace client {

// A notice in the care of the service org.freedesktop.Notifications. Nothing here waits for that: texts that
// change while it is asked to show the previous ones are sent afterwards. If it fails, the notice ends.
class desktop_notification : public QObject, public notice {
    Q_OBJECT

public:
    // The notice appears when it has texts, for some milliseconds or until_closed.
    desktop_notification(const QDBusConnection& bus, int milliseconds);
    ~desktop_notification() override;

    void SetTexts(const QString& title, const QString& body) override;
    void Hide() override;

private Q_SLOTS:
    void on_token(uint id, const QString& token);
    void on_action(uint id, const QString& action);
    void on_closed(uint id);

private:
    void send();
    void notify(bool with_markup);
    void on_shown(uint id);
    int time_left();

    QDBusConnection bus_;
    QDBusServiceWatcher service_;
    const int milliseconds_;
    std::uint64_t end_time_ = 0; // in ticks
    QString title_, body_;
    uint id_ = 0; // by which the service knows the notice while it is on the screen
    bool is_sending_ = false, is_changed_ = false;
};

} // namespace client
