/*
 * Opens the client's dialogs and wizard pages one after another on each desktop listed in
 * readable.h, and checks that their labels and buttons are not cut off, that no shortcut key is
 * shared and that they fit a small screen. A table pairs the function that makes a window with the
 * texts the window may show: errors go into its status line, questions into message boxes that
 * belong to it. The fixture sets language, look, engine and folder before the first window is
 * made, since the makers take the finished program. If picture sheets were asked for, each
 * inspected window is drawn on them too.
 */
#include "client/dialogs/about_dialog.h"
#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/common/status_line.h"
#include "client/dialogs/guide/guide_wizard.h"
#include "client/dialogs/login_failure_dialog.h"
#include "client/dialogs/missing_folder_dialog.h"
#include "client/dialogs/options/option_dialog.h"
#include "client/dialogs/transfers/file_trans_detail_dialog.h"
#include "client/dialogs/wizard/package_wizard.h"
#include "client/dialogs/wizard/user_wizard.h"
#include "client/event_loop.h"
#include "client/offscreen_application.h"
#include "client/start/message_pump.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "client/window/account_engine.h"
#include "picture_sheets.h"
#include "readable.h"
#include "support/scratch_folder.h"

#include <QDir>
#include <QTabWidget>
#include <gtest/gtest.h>

namespace {

using window_maker = std::function<std::unique_ptr<QWidget>(client::program&)>;

// Makes a wizard that shows one of its pages.
template <class Wizard>
window_maker page(int index) {
    return [index](client::program& owner) {
        auto wizard = std::make_unique<Wizard>(owner);
        // Emits the page's own signal from outside, as if the page had asked to move on. Index 0
        // needs no signal, because the wizard stays on the page it opens with.
        if (index > 0) Q_EMIT wizard->template findChild<client::wizard_page*>()->go_on(index);
        return wizard;
    };
}

// Makes the options, with one of the tabs in front.
window_maker options(int tab) {
    return [tab](client::program& owner) {
        auto dialog = std::make_unique<client::COptionDlg>(owner);
        dialog->findChild<QTabWidget*>()->setCurrentIndex(tab);
        return dialog;
    };
}

// Fits window_maker for windows that need no further steps. The choice is made at compile time, so
// a dialog without a default constructor never has to compile the first branch, nor one without a
// program parameter the second.
template <class Dialog>
std::unique_ptr<QWidget> dialog(client::program& owner) {
    if constexpr (std::is_default_constructible_v<Dialog>)
        return std::make_unique<Dialog>();
    else
        return std::make_unique<Dialog>(owner);
}

// Makes the guide, at one of its steps.
window_maker guide(int step) {
    return [step](client::program& owner) {
        auto wizard = std::make_unique<client::CGuideWizard>(owner);
        // Reaches a step by pressing the button from the start, so guide(3) clicks three times.
        // This happens before the window is shown; click() works on a hidden button but does
        // nothing on a disabled one.
        for (int passed = 0; passed < step; ++passed) wizard->findChild<QPushButton*>("1073")->click();
        return wizard;
    };
}

struct shown_window {
    window_maker make;
    std::vector<std::uint32_t> errors = {}; // that it can show in its status line
    // Each is asked in a message box of its own, one after the other.
    std::vector<std::uint32_t> questions = {};
};

// The second list holds errors and the third questions, so an entry that has only questions needs
// an empty list before them, as in {options(0), {}, {214}}.
const std::vector<shown_window> windows = {
    {page<client::CUserWizard>(0), {}, {216, 304}},
    {page<client::CUserWizard>(1), {219, 257, 258, 260, 262, 263, 265, 266, 303}},
    {page<client::CUserWizard>(2), {218, 219, 220, 222, 258, 260, 302}},
    {page<client::CUserWizard>(3), {332, 468}, {344, 346}},
    {page<client::CUserWizard>(4), {252, 253, 254, 332, 345, 468}, {342}},
    {page<client::CUserWizard>(5)},
    {page<client::CPackageWizard>(0)},
    {page<client::CPackageWizard>(1), {444}},
    {options(0), {}, {214}},
    {options(1)},
    {dialog<client::CAutoLoginFailDlg>, {218, 219, 220, 222, 224}},
    {dialog<client::CUserDirMissDlg>},
    {dialog<client::CAboutDlg>},
    {dialog<client::CFileTransDetailDlg>},
    {guide(0), {}, {322}},
    {guide(1)},
    {guide(2)},
    {guide(3)},
    {guide(4)},
    {guide(5)},
};

// An engine with a transfer of each kind.
class busy_engine : public account_engine {
    // Fills the list anew on each call. The paths are the keys, so a repeated call overwrites the
    // same six entries. The caller gets a pointer into this object, and the engine's folder must
    // be set before the call.
    HRESULT GetTransferList(const transfer_list** out) override {
        const std::u16string names[] = {
            u"notes.txt",          u"photos\\a long name of a folder\\and of another one\\summer.jpg",
            u"报告\\年度报告.odt", u"<b>a&b",
            u"music\\01.flac",     u"film.mkv"};
        // The index doubles as the kind, so the six names give the kinds 0 to 5. A new kind needs
        // a name of its own here.
        for (std::uint32_t kind = 0; kind < std::size(names); ++kind)
            transfers_[platform::to_utf16(folder) + u"\\" + names[kind]] = {
                .kind = transfer_kind{kind}, .size = 900'000'000, .done = 500'000'000, .speed = 1'500'000};
        *out = &transfers_;
        return S_OK;
    }

    transfer_list transfers_;
};

class every_window : public testing::TestWithParam<desktop> {
protected:
    // The members are complete when this body runs. The look needs the application to exist, and
    // the texts are loaded under the language that language_ has set.
    every_window() {
        GetParam().set_look();
        client::CLocaleModule::Instance().Load(0);
        shell::load_qt_texts(qt_texts_);
        norvek.service.use(engine);
        norvek.CurrentAccount = engine->name;
        engine->folder = folder.path();
        norvek.CurrentSyncFolder = engine->folder;
        for (std::uint32_t kind = 0; kind < 12; ++kind)
            engine->transfers[u"C:\\Norvek\\Holidays by the sea\\Pictures of the first week\\" +
                              platform::to_utf16(std::to_string(kind)) + u"<b>a&b</b>.jpg"] = {
                transfer_kind{kind % 6},
                {},
                1'400'000'000 / (kind * kind * kind + 1),
                700'000 * kind,
                6'000 * kind * kind * kind};
    }

    void look_at(const QWidget& window) {
        // Both functions return the offending texts or keys, so comparing with an empty string
        // makes a failure print them.
        EXPECT_EQ(clipped_texts(window), "");
        EXPECT_EQ(shared_keys(window), "");
        EXPECT_LE(window.width(), 1280);
        EXPECT_LE(window.height(), 680) << "A screen of 1280 by 720 has a panel and the window a title bar.";
        // grab() is not const, although the window is only drawn here.
        if (sheets) sheets->add(const_cast<QWidget&>(window).grab());
    }

private:
    // Stands before application_ because members are built in this order, and Qt reads the
    // language from these variables. The other three take precedence over LANG, so they are named
    // along with it.
    const environment language_{{"LANG", "LC_ALL", "LC_MESSAGES", "LANGUAGE"},
                                {{"LANG", GetParam().language}}};
    const offscreen_application application_{GetParam().scale};
    const client::message_pump messages_;
    QTranslator qt_texts_;

protected:
    const scratch_folder folder;
    const com_ptr<account_engine> engine = platform::make_object<busy_engine>();
    client::program norvek;
    std::optional<picture_sheets> sheets;
};

// Measures the texts in the language now loaded, so the number it returns can differ between
// desktops. The list must not be empty, because the result of max_element is dereferenced.
std::uint32_t longest(const std::vector<std::uint32_t>& texts) {
    return *std::ranges::max_element(
        texts, {}, [](std::uint32_t text) { return client::LoadLocaleString(text).size(); });
}

// With NORVEK_PICTURES=FOLDER it also saves there what the windows look like.
TEST_P(every_window, shows_its_texts_in_full) {
    // mkpath() also succeeds if the folder exists. The desktop's name starts the file names, as in
    // FOLDER/english_light-1.png.
    if (const char* const pictures = std::getenv("NORVEK_PICTURES"); pictures && QDir().mkpath(pictures))
        sheets.emplace(QString(pictures) + '/' + GetParam().name, GetParam().is_dark ? "black" : "darkgray");
    for (const shown_window& shown : windows) {
        const std::unique_ptr<QWidget> window = shown.make(norvek);
        client::open_window(*window);
        // Shows just the error with the most characters, in place of them all. Status lines that
        // are not visible, such as those on other pages of a wizard, are passed over.
        if (!shown.errors.empty())
            for (auto* const line : window->findChildren<client::status_line*>())
                if (line->isVisible())
                    line->show_error(longest(shown.errors), {client::proposed_sync_folder()});
        run_for(1); // lays it out
        look_at(*window);
        for (const std::uint32_t text : shown.questions) {
            client::ask(*window, client::FormatLocaleString(text, {client::shown_path(engine->folder)}),
                        [] {});
            run_for(1);
            auto* const question = window->findChild<QMessageBox*>();
            look_at(*question);
            // Takes the box out of its parent. Otherwise findChild() could return this one again
            // when the next question is asked.
            delete question;
        }
    }
}

// The names of the desktops become the ends of the test names, by way of their output operator.
INSTANTIATE_TEST_SUITE_P(desktops, every_window, testing::ValuesIn(desktops),
                         testing::PrintToStringParamName());

} // namespace
