/*
 * Checks where the Return key leads on pages 0 to 5 of the wizard when the desktop theme lets it
 * press buttons of other kinds too. The test starts an X server of its own and points Qt at it.
 * For each page it opens a fresh wizard, cuts the buttons off from it and records which one is
 * clicked. A focused push button must be clicked itself; from other buttons the click must land on
 * the one that leads on.
 */
#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/wizard/user_wizard.h"
#include "client/start/message_pump.h"
#include "client/text/locale.h"
#include "support/environment.h"
#include "support/running_program.h"

#include <QApplication>
#include <QKeyEvent>
#include <gtest/gtest.h>

namespace {

// Qt's application on a desktop that lets Enter press radio buttons and check boxes. Qt follows desktops only
// on a real display.
class gnome_application {
    // The order of the members matters: the server has to run before its display number can be
    // read, and the variables have to be set before QApplication looks at them.
    running_program screen_{"Xvfb -displayfd 1 -nolisten tcp 2>/dev/null"};
    const environment settings_{{"DISPLAY", "QT_QPA_PLATFORM", "QT_QPA_PLATFORMTHEME"},
                                {{"DISPLAY", ":" + std::to_string(std::stoi(screen_.find_line("")))},
                                 {"QT_QPA_PLATFORM", "xcb"},
                                 {"QT_QPA_PLATFORMTHEME", "gnome"}}};
    // QApplication keeps a reference to the count and uses the arguments later, so both are
    // members declared before it.
    int argument_count_ = 1;
    char name_[7] = "Norvek";
    char* arguments_[2] = {name_, nullptr};
    const QApplication application_{argument_count_, arguments_};
};

TEST(enter, leads_on_from_every_page_unless_a_push_button_has_the_focus) {
    const gnome_application application;
    const client::message_pump messages;
    client::CLocaleModule::Instance().Load(0);
    client::program norvek;
    for (int page = 0; page < 6; ++page) {
        client::CUserWizard wizard(norvek);
        if (page > 0) Q_EMIT wizard.findChild<client::wizard_page*>()->go_on(page);
        client::open_window(wizard);

        const QAbstractButton* pressed = nullptr;
        const auto buttons = wizard.findChildren<QAbstractButton*>();
        for (const auto* const button : buttons) {
            QObject::disconnect(button, nullptr, &wizard, nullptr); // the wizard stays at this page
            QObject::connect(button, &QAbstractButton::clicked, [&, button] { pressed = button; });
        }
        // Pages 0 to 3 lead on by button 1073, pages 4 and 5 by 1074.
        const auto* const leads_on = wizard.findChild<QAbstractButton*>(page < 4 ? "1073" : "1074");
        for (auto* const focused : buttons) {
            if (!focused->isVisible() || !focused->isEnabled()) continue;
            for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
                QKeyEvent event(type, Qt::Key_Return, Qt::NoModifier);
                QApplication::sendEvent(focused, &event);
            }
            EXPECT_EQ(pressed, qobject_cast<QPushButton*>(focused) ? focused : leads_on)
                << page << ' ' << qPrintable(focused->text());
        }
    }
}

} // namespace
