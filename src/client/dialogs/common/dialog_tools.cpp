#include "client/dialogs/common/dialog_tools.h"

#include "client/account/data_files.h"
#include "client/dialogs/common/colors.h"
#include "client/machine/folder_checks.h"
#include "client/messages.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"

#include <QEvent>
#include <QScreen>
#include <algorithm>

namespace client {
namespace {

// Lets a window grow when a longer text needs more lines.
class growing : public QObject {
public:
    explicit growing(QWidget& window) : QObject(&window) { window.installEventFilter(this); }

    static void grow(QWidget& window) {
        window.resize(window.width(), std::max(window.height(), window.heightForWidth(window.width())));
    }

private:
    bool eventFilter(QObject* window, QEvent* event) override {
        if (event->type() == QEvent::LayoutRequest) grow(static_cast<QWidget&>(*window));
        return false;
    }
};

} // namespace

QLabel* make_label(std::uint32_t text, QWidget* control) {
    const QString words = LoadLocaleString(text);
    auto* const label = new QLabel(words);
    label->setBuddy(control);
    control->setAccessibleName(QString(words).remove('&').remove(':').remove(u'：'));
    return label;
}

QVBoxLayout* make_window_layout(QWidget& window) {
    constexpr int margin = 16;
    auto* const layout = new QVBoxLayout(&window);
    layout->setContentsMargins(margin, margin, margin, margin);
    layout->setSpacing(margin);
    return layout;
}

void open_window(QWidget& window) {
    if (window.windowTitle().isEmpty()) window.setWindowTitle(LoadLocaleString(shared_text::product_name));
    if (!window.testAttribute(Qt::WA_Resized)) {
        window.adjustSize();
        growing::grow(window); // adjustSize() stops at two thirds of the screen
    }
    new growing(window);
    if (!window.testAttribute(Qt::WA_Moved))
        window.move(window.screen()->availableGeometry().center() - window.rect().center());
    bring_to_front(window);
}

void bring_to_front(QWidget& window) {
    window.setWindowState(window.windowState() & ~Qt::WindowMinimized);
    window.show();
    window.raise();
    window.activateWindow();
}

void ask(QWidget& window, const QString& text, std::function<void()> on_yes, QMessageBox::Icon icon) {
    auto* const question = new QMessageBox(icon, LoadLocaleString(shared_text::product_name), text,
                                           QMessageBox::Yes | QMessageBox::No, &window);
    question->setTextFormat(Qt::PlainText);
    question->setDefaultButton(QMessageBox::No);
    question->setAttribute(Qt::WA_DeleteOnClose);
    QObject::connect(question, &QMessageBox::finished, &window, [on_yes = std::move(on_yes)](int answer) {
        if (answer == QMessageBox::Yes) on_yes();
    });
    question->open(); // modal for the window only: an application-modal one would lock the tray icon
}

bool forget_login(QWidget& window, program& owner) {
    if (ForgetLogin(owner.service.GetSyncEngine())) return true;
    auto* const notice = new QMessageBox(QMessageBox::Warning, LoadLocaleString(shared_text::product_name),
                                         LoadLocaleString(shared_text::failed), QMessageBox::Ok, &window);
    notice->setAttribute(Qt::WA_DeleteOnClose);
    notice->open();
    return false;
}

void end_program_now(program& owner) {
    platform::post_window_message(owner.observer->MainWindowHandle, {.number = end_program});
}

void restart_program_now(program& owner) {
    owner.RestartOnExit = true;
    end_program_now(owner);
}

QString new_sync_folder_in(const QString& place) {
    constexpr std::uint32_t other_name = 277;
    const QString usual = place + '/' + LoadLocaleString(shared_text::folder_name);
    const auto path = from_typed_path(to_utf8(usual));
    return path && HoldsOwnData(*path) ? place + '/' + LoadLocaleString(other_name) : usual;
}

QString proposed_sync_folder() {
    return new_sync_folder_in(shown_path(GetMostFreeFixedDrive()));
}

void keep_readable(QLineEdit& field) {
    QPalette colors = field.palette();
    colors.setColor(QPalette::Disabled, QPalette::Text, colors.color(QPalette::Active, QPalette::WindowText));
    colors.setColor(QPalette::Disabled, QPalette::Base, colors.color(QPalette::Active, QPalette::Window));
    field.setPalette(colors);
}

void apply_dialog_color(QWidget& dialog) {
    if (is_dark(dialog.palette())) return;
    QPalette colors = dialog.palette();
    colors.setColor(QPalette::Window, QColor(252, 252, 254));
    dialog.setPalette(colors);
}

} // namespace client
