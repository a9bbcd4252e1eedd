#include "client/notice/desktop_notification.h"

#include "client/images/images.h"
#include "client/shell/activation.h"
#include "client/text/conversions.h"
#include "platform/debug_text.h"
#include "platform/threads/clock.h"

#include <QCoreApplication>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QPointer>
#include <QUrl>

namespace client {
namespace {

constexpr auto service = "org.freedesktop.Notifications";
constexpr auto path = "/org/freedesktop/Notifications";
constexpr auto click = "default"; // the action of a click on the notice itself

QDBusMessage call_of(const char* method, const QVariantList& arguments) {
    QDBusMessage message = QDBusMessage::createMethodCall(service, path, service, method);
    message.setArguments(arguments);
    return message;
}

void close(const QDBusConnection& bus, uint id) {
    QDBusMessage message = call_of("CloseNotification", {id});
    message.setAutoStartService(false); // one that has ended shows no notice
    bus.send(message);
}

// Passes the answer on as soon as it is there.
void call(const QDBusConnection& bus, const QDBusMessage& message,
          std::function<void(const QDBusMessage&)> next) {
    auto* const watcher = new QDBusPendingCallWatcher(bus.asyncCall(message), qApp);
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, [next = std::move(next), watcher] {
        watcher->deleteLater();
        next(watcher->reply());
    });
}

} // namespace

desktop_notification::desktop_notification(const QDBusConnection& bus, int milliseconds)
    : bus_(bus), service_(service, bus, QDBusServiceWatcher::WatchForUnregistration),
      milliseconds_(milliseconds) {
    bus_.connect(service, path, service, "ActivationToken", this, SLOT(on_token(uint, QString)));
    bus_.connect(service, path, service, "ActionInvoked", this, SLOT(on_action(uint, QString)));
    bus_.connect(service, path, service, "NotificationClosed", this, SLOT(on_closed(uint)));
    connect(&service_, &QDBusServiceWatcher::serviceUnregistered, this, &desktop_notification::Hide);
}

desktop_notification::~desktop_notification() {
    if (id_) close(bus_, id_);
}

void desktop_notification::SetTexts(const QString& title, const QString& body) {
    title_ = title;
    body_ = body;
    is_changed_ = true;
    if (!is_sending_) send();
}

void desktop_notification::Hide() {
    report_end();
    deleteLater();
}

void desktop_notification::send() {
    is_sending_ = true;
    call(bus_, call_of("GetCapabilities", {}), [self = QPointer(this)](const QDBusMessage& answer) {
        if (self) self->notify(answer.arguments().value(0).toStringList().contains("body-markup"));
    });
}

void desktop_notification::notify(bool with_markup) {
    is_changed_ = false;
    QVariantMap hints;
    constexpr uchar critical = 2; // desktops that ignore the time let only such notices stay
    if (milliseconds_ == until_closed) hints["urgency"] = QVariant::fromValue(critical);
    const QString icon = QUrl::fromLocalFile(image_path("norvek-48.png")).toString();
    const QVariantList arguments{"Norvek",
                                 id_,
                                 icon,
                                 title_,
                                 with_markup ? body_.toHtmlEscaped() : body_,
                                 QStringList{click, title_},
                                 hints,
                                 time_left()};
    call(bus_, call_of("Notify", arguments), [self = QPointer(this), bus = bus_](const QDBusMessage& answer) {
        if (answer.type() == QDBusMessage::ErrorMessage) {
            platform::write_debug_text("A notice is not shown: " + to_utf8(answer.errorMessage()));
            if (self) self->Hide();
            return;
        }
        const uint id = answer.arguments().value(0).toUInt();
        self ? self->on_shown(id) : close(bus, id);
    });
}

void desktop_notification::on_shown(uint id) {
    id_ = id;
    is_sending_ = false;
    if (is_changed_) send();
}

// Returns what the service takes for the time: real milliseconds, or 0 for no end.
int desktop_notification::time_left() {
    if (milliseconds_ == until_closed) return 0;
    const std::uint64_t now = platform::tick64();
    if (now >= end_time_) end_time_ = now + milliseconds_;
    const auto left = platform::real_time(static_cast<std::uint32_t>(end_time_ - now));
    return std::max(1, static_cast<int>(left.count()));
}

// Comes just before the click that it is for, if the service gives one.
void desktop_notification::on_token(uint id, const QString& token) {
    if (id == id_) set_activation_token(token.toStdString());
}

void desktop_notification::on_action(uint id, const QString& action) {
    if (id != id_ || action != click) return;
    if (clicked) clicked();
    Hide();
}

void desktop_notification::on_closed(uint id) {
    if (id != id_) return;
    id_ = 0;
    end_time_ = 0;
    if (!is_sending_) Hide(); // else its time ended just before the new texts arrived, which make a new one
}

} // namespace client
