#include "client/tray/tray_menu.h"

#include "client/images/images.h"
#include "client/text/locale.h"

#include <QGuiApplication>
#include <QScreen>
#include <algorithm>

namespace client {
namespace {

int id_of(const QAction* action) {
    return action->data().toInt();
}

std::vector<QIcon> load_images() {
    const QPixmap strip = LoadImageFromFileOrResource("menu-icon.png");
    std::vector<QIcon> images(1); // none
    for (int i = 0; i < menu_image_count; ++i) {
        const int width = strip.width() / menu_image_count;
        images.emplace_back(strip.copy(i * width, 0, width, strip.height()));
    }
    return images;
}

// Returns true if this copy of the menu is Qt's own for a StatusNotifier tray. That of Plasma 6 takes the
// same labels as QMenu.
bool is_shown_by_status_notifier(const QPlatformMenu* copy) {
    // Only Qt's private headers say that it is a QObject.
    const auto* const object = reinterpret_cast<const QObject*>(copy);
    return object && object->inherits("QDBusPlatformMenu");
}

// Catches the window that QMenu makes of itself and shows at once, and keeps it off the screen: window
// managers may lose a window that is hidden again to change its kind.
class torn_off_window : public QObject {
public:
    QMenu* menu = nullptr;

private:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::ChildAdded) {
            menu = qobject_cast<QMenu*>(static_cast<QChildEvent*>(event)->child());
            menu->setAttribute(Qt::WA_DontShowOnScreen);
        }
        return false;
    }
};

} // namespace

QString plain_label(QString text, bool is_status_notifier) {
    if (!is_status_notifier) return text.replace('&', "&&");
    // For the host, Qt turns the first '&' into the mark '_'; a text with a mark has to do without "__".
    const qsizetype first = text.indexOf('&');
    if (first >= 0 && text.contains('_'))
        text.replace('&', QChar(0xFF06)); // a wide one
    else if (first >= 0)
        text.insert(first, '&');
    return text.replace('_', "__");
}

tray_menu::tray_menu(std::function<menu_state()> state) : state_(std::move(state)), images_(load_images()) {
    connect(this, &QMenu::aboutToShow, this, &tray_menu::update);
}

tray_menu::~tray_menu() {
    delete window_;
}

void tray_menu::update() {
    const std::vector<menu_item> items = PrepareMenu(state_());
    const bool is_status_notifier = is_shown_by_status_notifier(platformMenu());
    // An open menu stays as it is: no item moves under the mouse, and none off the screen.
    if (!isVisible()) show_items(*this, items, is_status_notifier);
    if (!window_) return;
    show_items(window_items_, items, false);
    window_->setDefaultAction(window_items_.defaultAction());
}

void tray_menu::show_items(QMenu& menu, const std::vector<menu_item>& items, bool is_status_notifier) {
    QList<QAction*> old = menu.actions();
    QAction* default_action = nullptr;
    for (const menu_item& item : items) {
        const auto same = std::ranges::find(old, item.id, id_of);
        QAction* const action = same == old.end() ? make_action(menu, item) : *same;
        show_item(*action, item, is_status_notifier);
        if (same == old.end()) {
            menu.insertAction(old.value(0), action);
        } else {
            qDeleteAll(old.begin(), same);
            old.erase(old.begin(), same + 1);
        }
        if (item.is_default) default_action = action;
    }
    qDeleteAll(old);
    menu.setDefaultAction(default_action);
}

QAction* tray_menu::make_action(QMenu& menu, const menu_item& item) {
    auto* const action = new QAction(&menu);
    action->setData(item.id);
    action->setSeparator(item.is_separator());
    if (!item.sub_menu.empty()) action->setMenu(new QMenu(&menu));
    const auto choose = [this, command = menu_command{item.id}] { Q_EMIT chosen(command); };
    // Queued, because whoever receives it may change the menu.
    connect(action, &QAction::triggered, this, choose, Qt::QueuedConnection);
    return action;
}

void tray_menu::show_item(QAction& action, const menu_item& item, bool is_status_notifier) {
    action.setText(plain_label(item.text, is_status_notifier));
    action.setEnabled(item.enabled);
    const QIcon& image = images_[static_cast<std::size_t>(item.image)];
    if (action.icon().cacheKey() != image.cacheKey()) action.setIcon(image);
    if (action.menu()) show_items(*action.menu(), item.sub_menu, is_status_notifier);
}

void tray_menu::show_as_window() {
    delete window_; // a new one comes to the front where an old one may not
    window_items_.setTitle(LoadLocaleString(shared_text::product_name));
    show_items(window_items_, PrepareMenu(state_()), false);

    const QScreen* const screen = QGuiApplication::screenAt(QCursor::pos());
    const QRect room = (screen ? screen : QGuiApplication::primaryScreen())->availableGeometry();
    torn_off_window torn;
    window_items_.installEventFilter(&torn);
    window_items_.showTearOffMenu(room.center() - QRect({}, window_items_.sizeHint()).center());
    window_ = torn.menu;

    // Qt makes it a tool window. An ordinary one has an entry in the task bar.
    window_->setParent(nullptr, Qt::Window | Qt::WindowTitleHint | Qt::WindowCloseButtonHint);
    window_->setAttribute(Qt::WA_X11NetWmWindowTypeMenu, false);
    window_->setAttribute(Qt::WA_DontShowOnScreen, false);
    window_->setDefaultAction(window_items_.defaultAction());
    window_->show();
    window_->activateWindow();
}

void tray_menu::show_until_chosen() {
    if (window_ && window_->isActiveWindow()) {
        window_->close(); // as a second click on the icon does to any menu
        return;
    }
    Q_EMIT aboutToShow(); // as when a tray shows it
    show_as_window();
    connect(this, &tray_menu::chosen, window_, &QWidget::close);
}

} // namespace client
