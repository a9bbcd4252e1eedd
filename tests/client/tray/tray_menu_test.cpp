/*
 * Checks how tray_menu shows the items of PrepareMenu, both as a popup and as a window of its own.
 * The menu fetches the state through the callback it was built with, so a test changes `state` and
 * then has the menu updated or shown. The ids that the actions carry as data are compared with
 * those of a fresh PrepareMenu. Choices come back through the `chosen` signal, which the fixture
 * collects.
 */
#include "client/tray/tray_menu.h"

#include "client/event_loop.h"
#include "client/offscreen_application.h"

#include <QKeyEvent>
#include <QPointer>
#include <gmock/gmock.h>

namespace {

using namespace client;
using testing::ElementsAre;

class shown_tray_menu : public testing::Test {
protected:
    shown_tray_menu() {
        state.status = {status_kind::logged_in, status_icon::synced, ""};
        state.account = "a_b&c";
        state.has_sync_folder = true;
        QObject::connect(&menu, &tray_menu::chosen,
                         [this](menu_command command) { chosen.push_back(command); });
    }

    static std::vector<int> ids(const QMenu& menu) {
        std::vector<int> all;
        for (const QAction* const action : menu.actions()) all.push_back(action->data().toInt());
        return all;
    }
    std::vector<int> wanted_ids() const {
        std::vector<int> all;
        for (const menu_item& item : PrepareMenu(state)) all.push_back(item.id);
        return all;
    }
    static QAction* find(const QMenu& menu, menu_command command) {
        for (QAction* const action : menu.actions())
            if (action->data().toInt() == static_cast<int>(command)) return action;
        return nullptr;
    }
    // Takes the first visible top-level widget. Null means that there is none, or that it is not a
    // menu.
    static QMenu* window() {
        for (QWidget* const widget : QApplication::topLevelWidgets())
            if (widget->isVisible()) return qobject_cast<QMenu*>(widget);
        return nullptr;
    }

    const offscreen_application application_;
    // Stands before the menu, whose callback reads it.
    menu_state state;
    tray_menu menu{[this] { return state; }};
    std::vector<menu_command> chosen;
};

TEST_F(shown_tray_menu, follows_the_state_and_keeps_the_actions_that_stay) {
    menu.update();
    const QAction* const exit = find(menu, menu_command::exit);
    const auto change_to = [&](status_kind kind, status_icon icon, const char* transfers, bool has_folder) {
        state.status = {kind, icon, ""};
        state.transfer.text = transfers;
        state.has_sync_folder = has_folder;
        // Qt emits this just before it opens a menu. Emitting it by hand brings the menu up to
        // date without opening it.
        Q_EMIT menu.aboutToShow();
        EXPECT_EQ(ids(menu), wanted_ids());
        EXPECT_EQ(find(menu, menu_command::exit), exit);
        // Without a folder both sides are null: the item is not found, and no default may be left
        // over from the state before.
        EXPECT_EQ(menu.defaultAction(), find(menu, menu_command::open_folder));
    };
    // These steps let the menu grow and shrink in the middle and at the top, while the exit action
    // must stay the same object throughout.
    change_to(status_kind::logged_in, status_icon::working, "a;b;c", true);
    change_to(status_kind::logged_out, status_icon::working, "", false);
    change_to(status_kind::logged_in, status_icon::working, "a;b", true);
    change_to(status_kind::logged_in, status_icon::synced, "", false);
    change_to(status_kind::logged_out, status_icon::working, "", true);
}

TEST_F(shown_tray_menu, does_not_change_while_it_is_open) {
    menu.popup({});
    const std::vector<int> shown = ids(menu);
    const QRect place = menu.geometry();
    state.status = {status_kind::logged_in, status_icon::working, ""};
    // A line of 100 letters would make the menu wider, so an update that got through would show in
    // the geometry as well as in the ids.
    state.transfer.text = "a;b;" + std::string(100, 'c');
    menu.update();
    EXPECT_EQ(ids(menu), shown);
    EXPECT_EQ(menu.geometry(), place);
    menu.close();
    // Opening it again is what brings in the change that was held back.
    menu.popup({});
    EXPECT_EQ(ids(menu), wanted_ids());
}

TEST_F(shown_tray_menu, is_a_window_that_follows_the_state_and_needs_no_mouse) {
    menu.show_as_window();
    menu.show_as_window();
    ASSERT_TRUE(window());
    EXPECT_EQ(window()->windowType(), Qt::Window);
    state.status = {status_kind::logged_in, status_icon::working, ""};
    state.transfer.text = "a;b;c";
    // Unlike the popup, an open window takes up the change at once.
    menu.update();
    EXPECT_EQ(ids(*window()), wanted_ids());
    // In a label "&&" is drawn as one '&', whereas a single one would mark a shortcut key.
    EXPECT_EQ(find(*window(), menu_command::account)->text(), "a_b&&c");

    const auto press = [&](int key) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier);
        QCoreApplication::sendEvent(window(), &event);
    };
    // The first press selects "Open folder" and the second "Open web site", which Return then
    // chooses.
    press(Qt::Key_Down);
    press(Qt::Key_Down);
    press(Qt::Key_Return);
    EXPECT_TRUE(run_until([&] { return !chosen.empty(); }));
    EXPECT_THAT(chosen, ElementsAre(menu_command::web_site));
    press(Qt::Key_Escape);
    EXPECT_FALSE(window());
}

TEST_F(shown_tray_menu, is_a_window_until_something_is_chosen_or_the_icon_clicked_again) {
    int shown = 0;
    QObject::connect(&menu, &QMenu::aboutToShow, [&] { ++shown; });
    menu.show_until_chosen();
    // This window is a different QMenu from `menu` and is deleted after a choice. The QPointer
    // turns null at that moment, where a plain pointer would dangle.
    const QPointer first = window();
    ASSERT_TRUE(first);
    EXPECT_EQ(shown, 1);
    find(*first, menu_command::pause)->trigger();
    EXPECT_TRUE(run_until([&] { return !first; }));
    EXPECT_THAT(chosen, ElementsAre(menu_command::pause));

    menu.show_until_chosen();
    ASSERT_TRUE(run_until([] { return window() && window()->isActiveWindow(); }));
    // Plays the second click on the icon: with the window open, the same call closes it.
    menu.show_until_chosen();
    EXPECT_FALSE(window());
}

// Qt passes a label on to a StatusNotifier tray with '_' in place of the first '&', unless that ends it.
// There "__" is an underscore, and a single '_' marks the next character.
TEST(plain_label, shows_every_character) {
    const struct {
        const char *text, *menu, *status_notifier;
    } cases[] = {
        {"anna_b@example.org", "anna_b@example.org", "anna__b@example.org"},
        {"a & b & c", "a && b && c", "a && b & c"},
        {"a&b_c", "a&&b_c", "a＆b__c"},
    };
    // With "a && b & c" Qt turns the first '&' into '_', which gives "a _& b & c"; the '_' marks
    // the '&' after it, and the tray shows "a & b & c". If the text also has an underscore, the
    // full-width '＆' is used instead and the underscore is doubled.
    for (const auto& [text, menu, status_notifier] : cases) {
        EXPECT_EQ(plain_label(text, false).toStdString(), menu);
        EXPECT_EQ(plain_label(text, true).toStdString(), status_notifier);
    }
}

} // namespace
