/*
 * Drives the whole wizard with key presses and clicks: registering, logging in, checking inputs,
 * going back and quitting. The engine notes each request it accepts and answers only when a test
 * calls answer_login or answer_registration, so a test can look at the wizard while a request is
 * under way. After an answer the tests turn the message loop before they look at its effect.
 * Messages to the main window are collected in posted.
 */
#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/wizard/package_wizard.h"
#include "client/dialogs/wizard/user_wizard.h"
#include "client/event_loop.h"
#include "client/messages.h"
#include "client/offscreen_application.h"
#include "client/shell/stand_in_program.h"
#include "client/stand_in_engine.h"
#include "client/start/message_pump.h"
#include "client/text/locale.h"
#include "platform/com/bstr.h"
#include "platform/text/text.h"
#include "platform/threads/message_queue.h"
#include "support/fast_clock.h"

#include <QAbstractButton>
#include <QClipboard>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <gmock/gmock.h>

namespace {

using namespace client;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr const char* account = "a_b@norvek.example";
// Holds an ampersand, a blank and a letter of two UTF-8 bytes, so that a fault in escaping or
// conversion shows in the noted request. The last escape ends before the t, which is no
// hexadecimal digit.
constexpr const char* password = "se&c \xC3\xA9t";

// Notes the requests of the pages. The test answers them.
class wizard_engine final : public stand_in_engine {
public:
    // Without has_store the account data cannot be opened. Without accepts both kinds of request
    // get S_FALSE and are not noted, so requests holds only what was accepted.
    bool has_store = true, accepts = true;
    std::vector<std::string> requests;
    int reports = 0;

    // Code 0 logs the user in. Code 4 comes on the way and leaves the request open; the other
    // codes used here end it with an error.
    void answer_login(int result) {
        raise(&IHalvestaEvents::OnSyncResult, sync_result{result}, platform::unique_bstr(u"").get());
    }
    // Code 150 is success, and 151 to 153 are failures.
    void answer_registration(int result) {
        raise(&IHalvestaEvents::OnRegisterResult, register_result{result}, platform::unique_bstr(u"").get());
    }

private:
    HRESULT OpenAccountData(const char16_t*, const char16_t*) override { return has_store ? S_OK : S_FALSE; }
    HRESULT Login(const char16_t* name, const char16_t* secret) override {
        return note("log in", name, secret);
    }
    HRESULT Register(const char16_t* name, const char16_t* secret) override {
        return note("register", name, secret);
    }
    HRESULT ReportStatistics(const statistics_holder*, std::int32_t) override { return ++reports, S_OK; }

    HRESULT note(const std::string& request, const char16_t* name, const char16_t* secret) {
        if (!accepts) return S_FALSE;
        requests.push_back(request + " " + platform::to_utf8(platform::view(name)) + " " +
                           platform::to_utf8(platform::view(secret)));
        return S_OK;
    }
};

class wizards : public testing::Test {
protected:
    wizards() {
        CLocaleModule::Instance().Load(0);
        norvek.service.use(engine);
        norvek.observer->MainWindowHandle = main_window_.get();
    }

    template <class Wizard = CUserWizard>
    void open() {
        // Destroys the old wizard first. The assignment alone would build the new one while the
        // old one still exists, and both would work with the same program.
        wizard.reset();
        wizard = std::make_unique<Wizard>(norvek);
        open_window(*wizard);
        // Some tests compare the focus or send keys to the focused widget, so the window has to be
        // active before they go on.
        ASSERT_TRUE(run_until([&] { return wizard->isActiveWindow(); }));
    }
    void open_login_page() {
        open();
        // 1001 is the choice to log in. If it is left alone, Return on the first page leads to the
        // registration.
        control<QAbstractButton>(1001)->click();
        press(Qt::Key_Return);
    }
    void open_registration_page() {
        open();
        press(Qt::Key_Return);
    }

    // Returns the control with this id that the user sees.
    template <class Control>
    Control* control(int id) const {
        // Pages that are hidden remain children of the wizard, and the log-in and registration
        // pages use the same numbers, so a plain findChild could return a field of the wrong page.
        // Null means that no such control is on view, which tests also use to tell pages apart.
        for (auto* const found : wizard->findChildren<Control*>(QString::number(id)))
            if (found->isVisible()) return found;
        return nullptr;
    }
    void enter(int id, const char* text) const { control<QLineEdit>(id)->setText(QString::fromUtf8(text)); }
    void enter_account() const {
        enter(1003, account);
        enter(1002, password);
        enter(1006, "my desk");
        // The confirmation 1005 is on the registration page but not on the log-in page.
        if (control<QLineEdit>(1005)) enter(1005, password);
    }
    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = Qt::NoModifier) const {
        // sendEvent delivers the key before it returns, so a test can check its direct effects on
        // the next line. The wizard itself gets the key when no widget in it has the focus.
        QWidget* const receiver = wizard->focusWidget() ? wizard->focusWidget() : wizard.get();
        for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
            QKeyEvent event(type, key, modifiers);
            QApplication::sendEvent(receiver, &event);
        }
    }
    QString status() const { return control<QLabel>(1011)->text(); }
    bool can_go_on() const { return control<QAbstractButton>(1073)->isEnabled(); }
    // Answers the question whether to quit.
    void answer(QMessageBox::StandardButton button) const {
        // The pointer turns null once the question is deleted, and that ends the wait below. The
        // click runs from the event loop; its lambda refers to this local variable, which lives on
        // because the function waits.
        const QPointer question = wizard->findChild<QMessageBox*>();
        QTimer::singleShot(0, question, [&] { question->button(button)->click(); });
        ASSERT_TRUE(run_until([&] { return !question; }));
    }

private:
    const fast_clock clock_{100};
    const offscreen_application application_;
    const message_pump messages_;
    const platform::unique_handle main_window_ = platform::create_window(
        "", "", [this](const platform::window_message& message) { posted.push_back(message.number); });

protected:
    std::vector<std::uint32_t> posted; // to the main window
    const com_ptr<wizard_engine> engine = platform::make_object<wizard_engine>();
    program norvek;
    // Declared last and so destroyed first, while the program, the engine and the application
    // still exist.
    std::unique_ptr<QDialog> wizard;
};

TEST_F(wizards, lead_a_new_user_from_registering_to_the_choice_of_a_folder) {
    open_registration_page();
    enter_account();
    press(Qt::Key_Return);
    EXPECT_THAT(engine->requests, ElementsAre("register a_b@norvek.example se&c \xC3\xA9t"));
    // After a successful registration the wizard logs in by itself with the same name and
    // password, so the second request comes without a key press.
    engine->answer_registration(150);
    ASSERT_TRUE(run_until([&] { return engine->requests.size() == 2; }));
    EXPECT_EQ(engine->requests.back(), "log in a_b@norvek.example se&c \xC3\xA9t");

    engine->answer_login(4);
    engine->answer_login(0);
    // Button 1074 belongs to the later pages, so its appearance shows that the log-in is over.
    ASSERT_TRUE(run_until([&] { return control<QAbstractButton>(1074) != nullptr; }));
    EXPECT_TRUE(norvek.IsLoggedIn);
    EXPECT_TRUE(norvek.IsChoosingFolder);
    EXPECT_EQ(norvek.CurrentAccount, account);
    // Goes through the fields of hidden pages too, as the password was typed on a page that is no
    // longer on view.
    for (const QLineEdit* const field : wizard->findChildren<QLineEdit*>())
        EXPECT_FALSE(field->text().contains(QString::fromUtf8(password)));
    EXPECT_TRUE(norvek.PendingLogin.password.isEmpty());
    EXPECT_EQ(norvek.observer->CurrentUiMode, ui_mode::main_window);

    wizard.reset();
    EXPECT_EQ(engine->reports, 1);
    // Loads the settings afresh, to see what was stored and not what the program still holds in
    // memory.
    CAppsetting stored;
    stored.Load();
    EXPECT_EQ(stored.ComputerName, "my desk");
}

// What Next says about the inputs, and the field that it then moves to.
struct input_case {
    // Becomes part of the test's name, for which GoogleTest takes only letters, digits and
    // underscores.
    const char* name;
    const char *account, *password, *confirmation, *computer_name;
    std::uint32_t text;
    int field;
};

class checks : public wizards, public testing::WithParamInterface<input_case> {
protected:
    void fill_in() const {
        const input_case& input = GetParam();
        enter(1003, input.account);
        enter(1002, input.password);
        if (control<QLineEdit>(1005)) enter(1005, input.confirmation);
        enter(1006, input.computer_name);
    }
    void expect_error() const {
        EXPECT_EQ(status(), LoadLocaleString(GetParam().text));
        // Two empty texts would satisfy the comparison above.
        EXPECT_NE(status(), "");
        EXPECT_EQ(wizard->focusWidget(), control<QLineEdit>(GetParam().field));
        EXPECT_TRUE(can_go_on());
        // The inputs have to be checked before anything is sent to the engine.
        EXPECT_THAT(engine->requests, IsEmpty());
    }
};

// A class of its own lets this page run the common checks with its own list of cases.
class registration_checks : public checks {};

TEST_P(registration_checks, name_the_first_field_that_is_wrong) {
    open_registration_page();
    fill_in();
    press(Qt::Key_Return);
    expect_error();
}

const auto name_of_case = [](const auto& info) { return info.param.name; };

// Inputs are checked from the top, so no_account, with nothing filled in, names field 1003. Five
// characters are too short for a password, six are enough. In no_computer the confirmation differs
// from the password in case alone and passes, so the complaint is about the next field.
INSTANTIATE_TEST_SUITE_P(
    , registration_checks,
    testing::Values(input_case{"no_account", "", "", "", "", 257, 1003},
                    input_case{"no_address", "a@b", "secret", "secret", "pc", 258, 1003},
                    input_case{"no_password", account, "", "", "pc", 224, 1002},
                    input_case{"short_password", account, "12345", "12345", "pc", 262, 1002},
                    input_case{"no_confirmation", account, "123456", "", "pc", 303, 1005},
                    input_case{"other_confirmation", account, "123456", "1234567", "pc", 263, 1005},
                    input_case{"no_computer", account, "Secret", "sECRET", "", 259, 1006},
                    input_case{"odd_computer", account, "123456", "123456", "my/pc", 260, 1006}),
    name_of_case);

class login_checks : public checks {};

TEST_P(login_checks, name_the_first_field_that_is_wrong) {
    open_login_page();
    fill_in();
    press(Qt::Key_Return);
    expect_error();
}

// A log-in takes a password of one character, as no_computer shows; the limit of six holds for
// registering. A computer name of blanks counts as an odd name, 260, and not as a missing one,
// 259.
INSTANTIATE_TEST_SUITE_P(, login_checks,
                         testing::Values(input_case{"no_account", "", "", "", "", 257, 1003},
                                         input_case{"no_address", "a@b", "", "", "pc", 258, 1003},
                                         input_case{"no_password", account, "", "", "pc", 224, 1002},
                                         input_case{"no_computer", account, "1", "", "", 259, 1006},
                                         input_case{"blank_computer", account, "1", "", "  ", 260, 1006}),
                         name_of_case);

TEST_F(wizards, check_a_field_when_the_user_moves_on) {
    // The rows run in this order on one page and build on each other. Leaving the confirmation
    // empty gives 224, the text for a missing password, whereas Next answers 303. A good computer
    // name is the one input here that leaves the earlier message standing.
    struct {
        int field;
        const char* text;
        std::uint32_t error; // 0: an earlier one goes away, or stays where `keeps` is set
        bool keeps = false;
    } const cases[] = {
        {1003, "", 257},      {1003, "a@b", 258},  {1003, account, 0}, {1002, "", 224},
        {1002, "12345", 262}, {1002, "123456", 0}, {1005, "", 224},    {1005, "12345", 262},
        {1005, "123456", 0},  {1006, "", 259},     {1006, " ", 260},   {1006, "pc", 0, true},
    };
    open_registration_page();
    for (const auto& [field, text, error, keeps] : cases) {
        // The key goes to the focused field, and it is leaving the field by Tab that starts the
        // check.
        control<QLineEdit>(field)->setFocus();
        enter(field, text);
        // No check produces this text, so the status shows whether it was replaced, cleared or
        // left alone.
        control<QLabel>(1011)->setText("earlier");
        press(Qt::Key_Tab);
        EXPECT_EQ(status(), keeps ? "earlier" : LoadLocaleString(error)) << field << " " << text;
    }
}

TEST_F(wizards, take_an_address_with_the_blanks_around_it) {
    open_login_page();
    enter_account();
    // The blanks are dropped as soon as the text is set, so position 2 is behind the second a. The
    // inserted text loses its blank as well, which leaves the cursor at 3 and makes the address
    // aax followed by the other 28 letters.
    enter(1003, (std::string(20, ' ') + "\t" + std::string(30, 'a') + "@norvek.example \n").c_str());
    auto* const field = control<QLineEdit>(1003);
    field->setCursorPosition(2);
    field->insert(" x");
    EXPECT_EQ(field->cursorPosition(), 3);
    press(Qt::Key_Return);
    EXPECT_THAT(engine->requests,
                ElementsAre("log in aax" + std::string(28, 'a') + "@norvek.example se&c \xC3\xA9t"));
}

// How each answer of the engine is shown. Afterwards the user can try again.
TEST_F(wizards, say_why_a_log_in_has_failed) {
    open_login_page();
    enter_account();
    for (const auto& [code, text] :
         std::map<int, std::uint32_t>{{1, 220}, {2, 302}, {5, 218}, {6, 219}, {7, 222}, {8, 219}}) {
        press(Qt::Key_Return);
        EXPECT_EQ(status(), LoadLocaleString(223));
        // Code 4 comes first, as on the way to a real result, and must not keep the later error
        // from being shown.
        engine->answer_login(4);
        engine->answer_login(code);
        // Next is locked while the request runs. Once it is free again, the answer has been
        // handled and the status is final.
        ASSERT_TRUE(run_until([&] { return can_go_on(); }));
        EXPECT_EQ(status(), LoadLocaleString(text)) << code;
    }
    // One request for each of the six codes: the fields kept their contents, and no press was lost
    // or sent twice.
    EXPECT_EQ(engine->requests.size(), 6);
    EXPECT_FALSE(norvek.IsLoggedIn);
}

TEST_F(wizards, say_why_a_registration_has_failed) {
    open_registration_page();
    enter_account();
    for (const auto& [code, text] : std::map<int, std::uint32_t>{{151, 265}, {152, 219}, {153, 266}}) {
        press(Qt::Key_Return);
        EXPECT_EQ(status(), LoadLocaleString(264));
        engine->answer_registration(code);
        ASSERT_TRUE(run_until([&] { return can_go_on(); }));
        EXPECT_EQ(status(), LoadLocaleString(text)) << code;
    }
    EXPECT_EQ(engine->requests.size(), 3);
}

TEST_F(wizards, stay_usable_when_the_engine_refuses_a_request) {
    // The refusal comes back from the call itself, so the checks need no message loop.
    const auto expect_failure = [&] {
        press(Qt::Key_Return);
        EXPECT_EQ(status(), LoadLocaleString(219));
        EXPECT_TRUE(can_go_on());
        EXPECT_TRUE(control<QLineEdit>(1003)->isEnabled());
        // Clears the message, so that the next round cannot pass on the old one.
        control<QLabel>(1011)->clear();
    };
    engine->accepts = false;
    open_registration_page();
    enter_account();
    expect_failure();
    open_login_page();
    enter_account();
    expect_failure();
    engine->accepts = true;
    // Now the engine would take a log-in, but the account data cannot be opened. As no request is
    // noted, the page has to open the data before it asks for the log-in.
    engine->has_store = false;
    expect_failure();
    EXPECT_THAT(engine->requests, IsEmpty());
}

TEST_F(wizards, send_one_log_in_at_a_time_and_record_its_account) {
    open_login_page();
    engine->answer_login(0); // of a log-in that the page has not sent
    platform::dispatch_messages();
    enter_account();
    press(Qt::Key_Return);
    press(Qt::Key_Return);
    engine->answer_login(4);
    platform::dispatch_messages();
    press(Qt::Key_Return);
    // The field is still locked: the early answer logged nobody in, code 4 did not end the
    // request, and the further presses sent nothing.
    EXPECT_FALSE(control<QLineEdit>(1003)->isEnabled());
    EXPECT_EQ(engine->requests.size(), 1);
    // Setting the text from code works in spite of the lock. The account recorded must be the one
    // that was sent, not the one in the field when the answer comes.
    enter(1003, "other@norvek.example");
    engine->answer_login(0);
    ASSERT_TRUE(run_until([&] { return norvek.IsLoggedIn; }));
    EXPECT_EQ(norvek.CurrentAccount, account);
}

TEST_F(wizards, keep_passwords_from_being_copied) {
    open_registration_page();
    enter_account();
    QApplication::clipboard()->setText("before");
    for (const int id : {1002, 1005}) {
        control<QLineEdit>(id)->setFocus();
        EXPECT_NE(control<QLineEdit>(id)->displayText(), control<QLineEdit>(id)->text());
        // Select all, copy and cut: none of them may put the password on the clipboard.
        for (const Qt::Key key : {Qt::Key_A, Qt::Key_C, Qt::Key_X}) press(key, Qt::ControlModifier);
        EXPECT_EQ(QApplication::clipboard()->text(), "before");
    }
}

TEST_F(wizards, of_a_package_do_not_send_the_user_back_to_log_in) {
    open<CPackageWizard>();
    press(Qt::Key_Return);
    enter_account();
    press(Qt::Key_Return);
    // The user wizard shows text 265 for the same answer. Here it has to be 444, as this wizard
    // has no log-in to choose.
    engine->answer_registration(151);
    ASSERT_TRUE(run_until([&] { return can_go_on(); }));
    EXPECT_EQ(status(), LoadLocaleString(444));
}

TEST_F(wizards, go_back_to_the_page_before) {
    const auto go_back = [&] { control<QAbstractButton>(1072)->click(); };
    open_login_page();
    go_back();
    EXPECT_TRUE(control<QAbstractButton>(1001)->isChecked()); // the choice, and not the registration
    // The first page shows no button to go back.
    EXPECT_FALSE(control<QAbstractButton>(1072));

    open<CPackageWizard>();
    press(Qt::Key_Return);
    enter_account();
    press(Qt::Key_Return);
    engine->answer_registration(150);
    ASSERT_TRUE(run_until([&] { return engine->requests.size() == 2; }));
    // The registration has worked, but the log-in that follows by itself fails. Going back from
    // there leads to the registration, recognisable by its field 1005 and without the old message,
    // and from there to the first page.
    engine->answer_login(2);
    ASSERT_TRUE(run_until([&] { return can_go_on(); }));
    go_back();
    EXPECT_TRUE(control<QLineEdit>(1005));
    EXPECT_EQ(status(), "");
    go_back();
    EXPECT_FALSE(control<QAbstractButton>(1072));
}

TEST_F(wizards, ask_before_they_quit_the_program) {
    open_login_page();
    enter_account();
    press(Qt::Key_Return);
    press(Qt::Key_Escape); // also while a request is under way
    // The question depends on the state: text 304 before the user is logged in, 344 afterwards.
    EXPECT_EQ(wizard->findChild<QMessageBox*>()->text(), LoadLocaleString(304));
    answer(QMessageBox::No);
    EXPECT_TRUE(wizard->isVisible());
    // The request outlives the question, so an answer that comes after No still logs the user in.
    engine->answer_login(0);
    ASSERT_TRUE(run_until([&] { return norvek.IsLoggedIn; }));
    wizard->close();
    EXPECT_EQ(wizard->findChild<QMessageBox*>()->text(), LoadLocaleString(344));
    // Asking alone must not end the program; the message goes out only after Yes, and arrives once
    // the loop has run.
    EXPECT_THAT(posted, IsEmpty());
    answer(QMessageBox::Yes);
    EXPECT_FALSE(wizard->isVisible());
    ASSERT_TRUE(run_until([&] { return !posted.empty(); }));
    EXPECT_THAT(posted, ElementsAre(end_program));
}

TEST_F(wizards, keep_no_password_once_the_user_is_logged_in) {
    // The password is typed on both pages, and the log-in happens on the second. The registration
    // page that was left behind has to forget it too, so the search below includes hidden fields.
    open_registration_page();
    enter_account();
    control<QAbstractButton>(1072)->click(); // the user has an account, and goes back
    control<QAbstractButton>(1001)->click();
    press(Qt::Key_Return);
    enter_account();
    press(Qt::Key_Return);
    engine->answer_login(0);
    ASSERT_TRUE(run_until([&] { return norvek.IsLoggedIn; }));
    for (const QLineEdit* const field : wizard->findChildren<QLineEdit*>())
        EXPECT_FALSE(field->text().contains(QString::fromUtf8(password))) << qPrintable(field->objectName());
}

TEST_F(wizards, open_the_agreement_in_the_browser) {
    // Has to be in place before the link is pressed, so that the report comes from it and no real
    // browser opens.
    stand_in_program browser("xdg-open");
    open_registration_page();
    control<QLabel>(1038)->setFocus();
    // The first Tab inside the label moves to its link, and Return then opens it as a click would.
    press(Qt::Key_Tab); // to the link
    press(Qt::Key_Return);
    EXPECT_EQ(browser.next_report(), "[http://www.norvek.example/html/jump.html?jump=agreement]");
}

} // namespace
