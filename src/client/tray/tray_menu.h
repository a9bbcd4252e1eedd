// The menu of the tray icon.
#pragma once

#include "client/tray/menu_items.h"

#include <QMenu>
#include <QPointer>
#include <functional>
#include <vector>

namespace client {

// The menu's items follow the state whenever it is about to open, and while it is shown as a window.
class tray_menu : public QMenu {
    Q_OBJECT

public:
    // `state` is called on the GUI thread whenever the menu opens, so it must not wait.
    explicit tray_menu(std::function<menu_state()> state);
    ~tray_menu() override;

    void update(); // call it when the state has changed
    // Shows the menu as a small window, for desktops without a tray.
    void show_as_window();
    // Shows that window until the user has chosen something or asks again, for trays that cannot show a menu.
    void show_until_chosen();

Q_SIGNALS:
    void chosen(client::menu_command command);

private:
    void show_items(QMenu& menu, const std::vector<menu_item>& items, bool is_status_notifier);
    void show_item(QAction& action, const menu_item& item, bool is_status_notifier);
    QAction* make_action(QMenu& menu, const menu_item& item);

    std::function<menu_state()> state_;
    std::vector<QIcon> images_; // by menu_image
    QMenu window_items_;        // what the window shows; its labels can differ from the tray's
    QPointer<QMenu> window_;
};

// Returns the label with which a menu shows exactly this text. A StatusNotifier tray draws the menu itself,
// and has other marks for mnemonics than QMenu.
QString plain_label(QString text, bool is_status_notifier);

} // namespace client
