#include "client/tray/tray_icon.h"

#include "client/images/images.h"
#include "client/tray/status_notifier.h"
#include "platform/threads/clock.h"

#include <QApplication>
#include <QDBusConnection>

namespace client {
namespace {

constexpr std::uint32_t frame_period = 500; // ms
constexpr int max_tip_length = 127;

} // namespace

CTrayIcon::CTrayIcon(tray_menu& menu, QObject* parent) : QObject(parent), menu_(menu) {
    connect(&animation_, &QTimer::timeout, this, &CTrayIcon::show_next_frame);
}

void CTrayIcon::InstallIcon(const QString& tip) {
    SetTrayTooltip(tip);
    if (!QGuiApplication::platformName().startsWith("wayland")) {
        add_icon(); // Qt waits for a tray itself
        return;
    }
    // Here Qt asks for a tray only once, when the first icon is made.
    auto* const watcher = new status_notifier_watcher(QDBusConnection::sessionBus(), this);
    connect(watcher, &status_notifier_watcher::appeared, this, [this, watcher] {
        watcher->deleteLater();
        add_icon();
    });
}

void CTrayIcon::add_icon() {
    icon_ = new QSystemTrayIcon(this);
    connect(icon_, &QSystemTrayIcon::activated, this, &CTrayIcon::on_activated);
    icon_->setToolTip(tip_);
    icon_->setContextMenu(&menu_);
    menu_.update(); // its labels depend on the kind of tray
    show_picture(picture_);
    icon_->show();
}

bool CTrayIcon::has_tray() const {
    return icon_ && QSystemTrayIcon::isSystemTrayAvailable();
}

void CTrayIcon::SetTrayIconState(tray_picture picture) {
    if (picture != tray_picture::working) {
        animation_.stop();
        if (picture != picture_) show_picture(picture);
    } else if (!animation_.isActive()) {
        animation_.start(platform::real_time(frame_period));
        show_next_frame();
    }
}

void CTrayIcon::show_next_frame() {
    show_picture(picture_ == tray_picture::working_2 ? tray_picture::working : tray_picture::working_2);
}

void CTrayIcon::show_picture(tray_picture picture) {
    picture_ = picture;
    if (!icon_) return;
    QIcon& image = images_[picture];
    if (image.isNull()) image = load_icon("tray-" + std::to_string(static_cast<int>(picture)));
    icon_->setIcon(image);
}

void CTrayIcon::SetTrayTooltip(const QString& text) {
    QString tip = text;
    tip.remove('\r').truncate(max_tip_length);
    if (!tip.isEmpty() && tip.back().isHighSurrogate()) tip.chop(1);
    if (tip == tip_) return;
    tip_ = tip;
    if (icon_) icon_->setToolTip(tip_);
}

void CTrayIcon::on_activated(QSystemTrayIcon::ActivationReason reason) {
    // A tray that was handed the menu only asks for it if it draws none, like that of sway's bar.
    if (reason == QSystemTrayIcon::Context && menu_.platformMenu()) menu_.show_until_chosen();
    if (reason != QSystemTrayIcon::Trigger) return;
    // Every tray reports clicks, but only some report that two were a double click.
    const std::uint64_t now = platform::tick64();
    const bool is_second =
        now - last_click_ < static_cast<std::uint64_t>(QApplication::doubleClickInterval());
    last_click_ = now;
    if (!is_second) Q_EMIT activated();
}

} // namespace client
