/*
 * Checks the dialogs and wizards that the main window opens, and who deals with the results of
 * log-ins while one is open. The fixture adds helpers that find open windows by their class and
 * controls by their number. A test prepares the engine, opens a window, works its controls and
 * then looks at the engine's calls, the profile and the way the program ended. The engine's events
 * have to be dispatched before their effect shows, so the tests run the event loop or the message
 * queue in between.
 */
#include "client/dialogs/guide/guide_wizard.h"
#include "client/dialogs/login_failure_dialog.h"
#include "client/dialogs/missing_folder_dialog.h"
#include "client/dialogs/wizard/package_wizard.h"
#include "client/dialogs/wizard/user_wizard.h"
#include "client/messages.h"
#include "client/shell/activation.h"
#include "client/text/conversions.h"
#include "main_window_fixture.h"
#include "platform/threads/message_queue.h"

#include <QLabel>
#include <QPushButton>
#include <gmock/gmock.h>

namespace {

using namespace client;
using testing::ElementsAre;
using testing::IsEmpty;

enum button_id { ok = 1, cancel = 2, switch_account = 1000 };

template <class Control>
Control* control(const QWidget* window, int id) {
    // A control has its number as object name. The result is null if the window has no such
    // control of this class, so callers must ask for one that is there.
    return window->findChild<Control*>(QString::number(id));
}

void click(const QWidget* window, button_id button) {
    control<QPushButton>(window, button)->click();
}

class dialogs : public main_window {
protected:
    // Returns the windows of this kind that are open.
    template <class Window = QDialog>
    static std::vector<Window*> open() {
        std::vector<Window*> found;
        // Qt lists hidden windows here as well, so a dialog that was closed but not yet deleted
        // has to be left out.
        for (QWidget* const widget : QApplication::topLevelWidgets())
            if (auto* const window = qobject_cast<Window*>(widget); window && window->isVisible())
                found.push_back(window);
        return found;
    }
    // Returns this window once it is open.
    template <class Window>
    Window* wait_for() const {
        EXPECT_TRUE(run_until([] { return !open<Window>().empty(); }));
        // If the wait was in vain, at() throws and ends the test here.
        return open<Window>().at(0);
    }

    CAutoLoginFailDlg* fail_to_log_in() {
        // The result 1 answers the log-in that AutoLogin starts, and leads to the dialog. The
        // calls are cleared afterwards, so a test sees those made from the dialog on.
        engine->results = {1};
        window.AutoLogin();
        auto* const dialog = wait_for<CAutoLoginFailDlg>();
        engine->calls.clear();
        return dialog;
    }
    void enter_password(const QWidget* dialog) const {
        control<QLineEdit>(dialog, 1026)->setText("secret");
        click(dialog, ok);
    }
    static QString status(const QWidget* dialog) { return control<QLabel>(dialog, 1027)->text(); }
};

TEST_F(dialogs, lead_a_user_without_a_usable_account_through_the_wizard) {
    // GetAccount returns S_FALSE for an empty digest, which leads to the wizard. The account that
    // the fixture stored in the profile has to be gone then.
    engine->digest.clear();
    window.AutoLogin();
    wait_for<CUserWizard>();
    EXPECT_THAT(engine->calls, ElementsAre("close"));
    EXPECT_EQ(norvek.profile.GetUserAccount(), "");
}

TEST_F(dialogs, leave_log_ins_to_the_user_while_one_is_open_for_that) {
    log_in_now();
    engine->answer(2); // would log in again after 10 s
    engine->answer(8); // would, too
    fail_to_log_in();
    engine->opening_times.clear();
    for (const int result : {0, 1, 7, 100}) // as after the log-in page of a wizard
        platform::post_window_message(window.handle(), {.number = sync_result_message, .second = result});
    post(sync_folder_missing);
    const std::uint64_t start = platform::tick64();
    // 40'000 ticks are longer than the pauses of 10'000 and 30'000 between tries, so a log-in that
    // was still planned would have come by then. The result is not looked at, as the wait itself
    // is the aim.
    run_until([&] { return platform::tick64() > start + 40'000; });
    EXPECT_THAT(engine->opening_times, IsEmpty());
    EXPECT_THAT(engine->calls, IsEmpty());
    EXPECT_EQ(open().size(), 1);
    EXPECT_FALSE(norvek.ended);
}

TEST_F(dialogs, try_again_after_a_wizard_that_has_lost_its_session) {
    window.show_package_wizard();
    norvek.IsLoggedIn = true; // by its log-in page
    norvek.observer->CurrentUiMode = ui_mode::main_window;
    engine->answer(2);
    // Has the lost session handled while the wizard is still open. The one call awaited after its
    // end is the new log-in.
    platform::dispatch_messages();
    open<CPackageWizard>().at(0)->accept();
    EXPECT_TRUE(run_until([&] { return engine->calls.size() == 1; }));
}

TEST_F(dialogs, go_on_as_after_any_log_in_once_the_password_is_right) {
    CAutoLoginFailDlg* const dialog = fail_to_log_in();
    EXPECT_EQ(control<QLineEdit>(dialog, 1025)->text(), "a_b@norvek.example");
    enter_password(dialog);
    // The engine's Login gives no answer of its own. 4 says that the log-in has begun, and 0 that
    // it has succeeded.
    engine->answer(4);
    engine->answer(0);
    ASSERT_TRUE(run_until([] { return open().empty(); }));
    EXPECT_THAT(engine->calls, ElementsAre("log in a_b@norvek.example with secret", "start"));
    EXPECT_TRUE(norvek.IsLoggedIn);
    EXPECT_EQ(norvek.profile.GetUserFlag(), "Y");
    EXPECT_EQ(norvek.profile.GetUserSyncDir(), folder.path());
    engine->answer(7); // is the main window's again
    // The same result 7 that merely changes the status text in the dialog ends the program here.
    EXPECT_EQ(run(), quit_by_user);
}

TEST_F(dialogs, say_why_the_password_is_not_taken) {
    CAutoLoginFailDlg* const dialog = fail_to_log_in();
    // The password is still empty, which the dialog answers itself without a call to the engine.
    click(dialog, ok);
    EXPECT_EQ(status(dialog), LoadLocaleString(224));
    engine->accepts_logins = false;
    enter_password(dialog);
    EXPECT_EQ(status(dialog), LoadLocaleString(219));
    engine->accepts_logins = true;
    for (const auto& [code, text] :
         std::map<int, std::uint32_t>{{1, 220}, {2, 219}, {5, 218}, {6, 219}, {7, 222}, {8, 219}}) {
        // Each round needs the ok button enabled again after the failure of the round before.
        enter_password(dialog);
        engine->answer(4);
        platform::dispatch_messages();
        EXPECT_EQ(status(dialog), LoadLocaleString(223));
        // While a log-in is under way, neither the buttons nor close() may have an effect; a
        // cancel that got through would end the program.
        for (const button_id button : {ok, cancel, switch_account}) click(dialog, button); // disabled
        dialog->close();
        engine->answer(code);
        platform::dispatch_messages();
        EXPECT_EQ(status(dialog), LoadLocaleString(text)) << code;
    }
    // Six codes make six calls. Neither the empty password nor the Login that the engine refused
    // adds one.
    EXPECT_EQ(engine->calls.size(), 6);
    EXPECT_FALSE(norvek.ended);
}

// The ways out of both dialogs that end the program, or start it again without the password.
struct way_out {
    const char* name;
    // Chooses the dialog: true for the refused log-in, false for the missing folder.
    bool has_folder;
    std::function<void(QDialog&)> leave;
    bool restarts;
};

class ways_out : public dialogs, public testing::WithParamInterface<way_out> {};

template <button_id Button>
void press(QDialog& dialog) {
    click(&dialog, Button);
}
// Plays the Enter key by clicking the default button, and does nothing if there is none. In the
// dialog about the missing folder, that button must end the program without a restart.
void press_default(QDialog& dialog) {
    for (QPushButton* const button : dialog.findChildren<QPushButton*>())
        if (button->isDefault()) return button->click();
}
void close(QDialog& dialog) {
    dialog.close();
}

TEST_P(ways_out, end_the_program) {
    const auto& [name, has_folder, leave, restarts] = GetParam();
    if (has_folder) {
        leave(*fail_to_log_in());
    } else {
        // The engine now names a folder that is not there, which brings up the other dialog.
        engine->folder += "-gone";
        window.AutoLogin();
        auto* const dialog = wait_for<CUserDirMissDlg>();
        EXPECT_TRUE(control<QLabel>(dialog, 1023)->text().contains(shown_path(engine->folder)));
        leave(*dialog);
    }
    EXPECT_EQ(run(), quit_by_user);
    EXPECT_EQ(norvek.RestartOnExit, restarts);
    // The calls are not cleared on the way to the dialog about the folder, so this match also
    // shows that no log-in was sent before it.
    EXPECT_EQ(engine->calls, restarts ? std::vector<std::string>{"forget"} : std::vector<std::string>{});
    EXPECT_EQ(norvek.profile.GetUserAccount(), "a_b@norvek.example");
}

INSTANTIATE_TEST_SUITE_P(, ways_out,
                         testing::Values(way_out{"refused_quit", true, press<cancel>, false},
                                         way_out{"refused_close", true, close, false},
                                         way_out{"refused_switch_account", true, press<switch_account>, true},
                                         way_out{"missing_quit", false, press<cancel>, false},
                                         way_out{"missing_close", false, close, false},
                                         way_out{"missing_enter", false, press_default, false},
                                         way_out{"missing_log_in_again", false, press<ok>, true}),
                         [](const auto& info) { return info.param.name; });

TEST_F(dialogs, end_at_once_with_their_questions_when_a_signal_asks) {
    engine->digest.clear();
    window.AutoLogin();
    auto* const wizard = wait_for<CUserWizard>();
    wizard->close();
    EXPECT_TRUE(run_until([] { return open<QMessageBox>().size() == 1; }));
    // Waits for the event loop that run() starts, as Qt ignores a request to exit that is made
    // before. The wizard and its question are both open at that moment.
    QTimer::singleShot(0, &window, [&] { window.quit(); });
    EXPECT_EQ(run(), quit_by_request);
}

// Beside a wizard, the menu opens each window once. The user's next choice of it brings it to the front.
TEST_F(dialogs, are_open_once_and_come_to_the_front) {
    window.show_package_wizard();
    const auto active = [](const QString& title) {
        return run_until([&] {
            const QWidget* const window = QApplication::activeWindow();
            return window && window->windowTitle() == title;
        });
    };
    const std::pair<menu_command, std::uint32_t> windows[] = {
        {menu_command::about, 408}, {menu_command::transfers, 279}, {menu_command::options, 490}};
    // The second round must open nothing new: the wizard and the three windows make 4, and the
    // statistics count the transfers as opened once, not twice.
    for (int round = 0; round < 2; ++round)
        for (const auto& [command, title] : windows) {
            choose(command);
            EXPECT_TRUE(active(LoadLocaleString(title))) << title;
        }
    EXPECT_EQ(open().size(), 4);
    EXPECT_EQ(norvek.statistics.count.operations_opened, 1);
    // Plays the message of a program that was started a second time. It brings the window titled
    // "Norvek" to the front and passes on the token.
    post(started_again, 0, std::string("token"));
    EXPECT_TRUE(active("Norvek"));
    EXPECT_EQ(take_activation_token(), "token"); // which Qt takes on Wayland
}

TEST_F(dialogs, introduce_norvek_a_while_after_a_folder_was_set_up) {
    const std::uint64_t start = platform::tick64();
    post(guide_is_due);
    wait_for<CGuideWizard>();
    // Checks a lower limit alone, as the event loop may well take longer than the pause.
    EXPECT_GE(platform::tick64(), start + 4500);
}

} // namespace
