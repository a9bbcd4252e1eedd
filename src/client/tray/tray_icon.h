// The tray icon: its states, its tip, and what a click does.
#pragma once

#include "client/tray/tray_menu.h"

#include <QObject>
#include <QSystemTrayIcon>
#include <QTimer>
#include <map>

namespace client {

// The pictures of the icon, by their numbers.
enum class tray_picture { synced = 1, working = 2, working_2 = 3, offline = 4, paused = 5, blocked = 6 };

// Shows the icon as soon as the desktop has a tray, and again when the tray restarts. The right click opens
// the menu, so its aboutToShow tells of one.
class CTrayIcon : public QObject {
    Q_OBJECT

public:
    explicit CTrayIcon(tray_menu& menu, QObject* parent = nullptr);

    void InstallIcon(const QString& tip);
    void SetTrayIconState(tray_picture picture); // `working` is animated
    void SetTrayTooltip(const QString& text);    // shows the first 127 characters
    bool has_tray() const;                       // false while the desktop has no tray to show it in

Q_SIGNALS:
    void activated(); // the double click, or what stands for it

private:
    void add_icon();
    void show_picture(tray_picture picture);
    void show_next_frame();
    void on_activated(QSystemTrayIcon::ActivationReason reason);

    tray_menu& menu_;
    QSystemTrayIcon* icon_ = nullptr; // a child; null until Qt can know whether there is a tray
    std::map<tray_picture, QIcon> images_;
    tray_picture picture_ = tray_picture::offline;
    QString tip_;
    QTimer animation_;
    std::uint64_t last_click_ = 0; // in ticks
};

} // namespace client
