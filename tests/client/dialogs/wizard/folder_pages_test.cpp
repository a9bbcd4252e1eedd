/*
 * Drives the wizard pages that choose, keep or record a sync folder, mostly against an engine that
 * notes its calls and syncs nothing. The fixture opens one page at a time without the wizard
 * around it and turns the signals of the page into a word in step. Tests press Next through
 * OnNext, then compare the controls, the profile, the noted calls and step. The order of calls
 * counts: a new folder is set, old data is reset, and syncing starts last.
 */
#include "client/account/data_files.h"
#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/wizard/finish_ex_page.h"
#include "client/dialogs/wizard/finish_page.h"
#include "client/dialogs/wizard/set_config_page.h"
#include "client/event_loop.h"
#include "client/messages.h"
#include "client/offscreen_application.h"
#include "client/shell/shell_integration.h"
#include "client/shell/stand_in_program.h"
#include "client/stand_in_engine.h"
#include "client/start/message_pump.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "platform/com/bstr.h"
#include "platform/text/text.h"
#include "shell/common/virtual_disk.h"

#include <QFileDialog>
#include <QLabel>
#include <QMessageBox>
#include <gmock/gmock.h>

namespace {

using namespace client;
using testing::ElementsAre;
using testing::IsEmpty;

// Keeps the sync folder of an account, and notes what is done with it.
class folder_engine final : public stand_in_engine {
public:
    // Empty means that the account has no folder; GetSyncFolder then answers S_FALSE and leaves
    // its output alone.
    std::string folder;
    // With takes_folders off, SetSyncFolder still returns S_OK, so a page can notice the refusal
    // only by reading the folder back. With can_reset off, the reset answers S_FALSE, which the
    // SUCCEEDED macro would take for success; callers have to compare with S_OK.
    bool takes_folders = true, can_reset = true;
    std::vector<std::string> calls;

private:
    HRESULT SetSyncFolder(const char16_t* path) override {
        calls.push_back("set " + platform::to_utf8(path));
        if (takes_folders) folder = platform::to_utf8(path);
        return S_OK;
    }
    HRESULT GetSyncFolder(char16_t** out) override {
        if (!folder.empty()) *out = platform::make_bstr(platform::to_utf16(folder));
        return folder.empty() ? S_FALSE : S_OK;
    }
    HRESULT ResetSyncData() override { return calls.push_back("reset"), can_reset ? S_OK : S_FALSE; }
    HRESULT Start() override { return calls.push_back("start"), S_OK; }
};

class folder_pages : public testing::Test {
protected:
    // The stored account and folder are emptied so that a test which expects a page to record them
    // cannot pass on values left from before.
    folder_pages() {
        CLocaleModule::Instance().Load(0);
        norvek.service.use(engine);
        norvek.observer->MainWindowHandle = main_window_.get();
        norvek.CurrentAccount = account;
        norvek.profile.SetUserAccount("");
        norvek.profile.SetUserSyncDir("");
    }
    // The members are destroyed after this body, so the scratch folder still exists while its icon
    // is removed.
    ~folder_pages() override {
        norvek.profile.SetUserAccount("");
        RemoveFolderIcon(folder.path()); // returns when the thread that sets icons has nothing left to do
    }

    // Opens a page in a window of its own. `step` then names the signal by which it leads on.
    template <class Page>
    void open() {
        // A test may open a second page, which replaces the first. Nothing clears step here, so it
        // keeps the word of the earlier page.
        page = std::make_unique<Page>(norvek);
        QObject::connect(page.get(), &wizard_page::go_on,
                         [this](int pages) { step = "go on " + std::to_string(pages); });
        QObject::connect(page.get(), &wizard_page::has_no_folder, [this] { step = "choose a folder"; });
        QObject::connect(page.get(), &wizard_page::done, [this] { step = "done"; });
        page->show();
        page->OnShow();
    }
    template <class Control = QAbstractButton>
    Control* control(int id) const {
        return page->findChild<Control*>(QString::number(id));
    }
    void enter(const std::string& path) const { control<QLineEdit>(1001)->setText(to_qstring(path)); }
    // Answers the question that is open.
    void answer(QMessageBox::StandardButton button) const {
        auto* const question = page->findChild<QMessageBox*>();
        // A failed ASSERT leaves only this function; the test itself goes on.
        ASSERT_TRUE(question);
        question->button(button)->click();
        // Carries out pending deleteLater calls at once, so that an answered question is not found
        // again by the next findChild.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }

    static constexpr const char* account = "a_b@norvek.example";

private:
    const scratch_folder settings_;
    // Settings and desktop entries land in the scratch folder, where the tests look for them. HOME
    // is not redirected here, so tests remove what they leave in it.
    const environment xdg_{{"XDG_CONFIG_HOME", "XDG_DATA_HOME"},
                           {{"XDG_CONFIG_HOME", settings_.native()}, {"XDG_DATA_HOME", settings_.native()}}};
    const stand_in_program gio_{"gio", ""};
    const offscreen_application application_;
    const message_pump messages_;
    // Takes the place of the main window. The flag stays set once guide_is_due has come, whatever
    // messages follow.
    const platform::unique_handle main_window_ =
        platform::create_window("", "", [this](const platform::window_message& message) {
            is_guide_due |= message.number == guide_is_due;
        });

protected:
    const std::filesystem::path& settings() const { return settings_.native(); }

    const scratch_folder folder;
    const com_ptr<folder_engine> engine = platform::make_object<folder_engine>();
    client::program norvek;
    std::unique_ptr<wizard_page> page;
    std::string step;
    bool is_guide_due = false;
};

TEST_F(folder_pages, propose_a_folder_and_start_syncing_it) {
    // Set beforehand, so that the test can see the page clear it.
    norvek.IsChoosingFolder = true;
    open<CWizardFinishDlg>();
    // The engine and the profile hold paths with a drive letter, where C: is the home folder:
    // HOME/Norvek becomes C:\Norvek.
    const std::string proposed = std::string(std::getenv("HOME")) + "/Norvek";
    EXPECT_EQ(to_utf8(control<QLineEdit>(1001)->text()), proposed);
    // The field is locked against the user while the proposal is in use. Setting its text from
    // code, as enter does, works all the same.
    EXPECT_FALSE(control<QLineEdit>(1001)->isEnabled());
    page->OnNext();
    EXPECT_EQ(step, "done");
    // Without its old data, the engine cannot take what is missing in the folder for deleted.
    EXPECT_THAT(engine->calls, ElementsAre("set C:\\Norvek", "reset", "start"));
    EXPECT_THAT(names_on_disk(proposed), IsEmpty());
    EXPECT_TRUE(exists(settings() / "applications/norvek.desktop"));
    EXPECT_TRUE(exists(settings() / "Thunar/sendto/norvek.desktop"));
    EXPECT_TRUE(shell::IsVirtualDiskRegistered());
    EXPECT_FALSE(IsAutoStart());
    EXPECT_FALSE(norvek.IsChoosingFolder);
    EXPECT_EQ(norvek.CurrentSyncFolder, "C:\\Norvek");
    EXPECT_EQ(norvek.profile.GetUserAccount(), account);
    EXPECT_EQ(norvek.profile.GetUserSyncDir(), "C:\\Norvek");
    EXPECT_TRUE(norvek.profile.IsUserFlagSet());
    // The message reaches the window through the message loop, so the test has to keep that
    // running until the flag is set.
    EXPECT_TRUE(run_until([&] { return is_guide_due; }));
    std::filesystem::remove(proposed);
}

TEST_F(folder_pages, give_the_folder_to_the_real_engine_once) {
    // The empty pointer takes the noting engine out, and Init brings in the real one. The account
    // store has to be open before the page can set a folder in it.
    norvek.service.use({});
    ASSERT_EQ(norvek.service.Init(), load_error::none);
    IHalvesta2* const real = norvek.service.GetSyncEngine();
    ASSERT_TRUE(OpenAccountStore(real, account));
    open<CWizardFinishDlg>();
    enter(folder.native() / "first");
    page->OnNext();
    // Clears step while comparing it, so the check after the second OnNext cannot pass on the
    // first result.
    EXPECT_EQ(std::exchange(step, ""), "done");
    EXPECT_EQ(GetStoredSyncFolder(real), folder.path("first"));
    enter(folder.native() / "second"); // syncing has started
    page->OnNext();
    // The engine stays with the first folder, and the page has to notice: it neither leads on nor
    // changes CurrentSyncFolder.
    EXPECT_EQ(step, "");
    EXPECT_EQ(GetStoredSyncFolder(real), folder.path("first"));
    EXPECT_EQ(norvek.CurrentSyncFolder, folder.path("first"));
    norvek.service.Uninit();
}

TEST_F(folder_pages, leave_out_what_the_user_does_not_want) {
    open<CWizardFinishDlg>();
    for (const int box : {1003, 1004, 1069}) control(box)->click();
    EXPECT_TRUE(control<QLineEdit>(1001)->isEnabled());
    // The link does not exist yet when the path is typed, so it has to be resolved in OnNext. The
    // path is then stored without the link and without the slash at its end: link/My files/
    // becomes there\My files.
    enter(folder.native() / "link/My files/");
    folder.write("there/a");
    create_symlink("there", folder.native() / "link");
    page->OnNext();
    EXPECT_EQ(norvek.CurrentSyncFolder, folder.path("there\\My files"));
    EXPECT_FALSE(exists(settings() / "applications/norvek.desktop"));
    EXPECT_FALSE(shell::IsVirtualDiskRegistered());
}

TEST_F(folder_pages, sync_no_folder_that_has_files_without_a_question) {
    folder.write("a", "the user's");
    open<CWizardFinishDlg>();
    enter(folder.native());
    page->OnNext();
    EXPECT_TRUE(page->findChild<QMessageBox*>()->text().contains(to_qstring(folder.native().string())));
    // After No nothing has happened: there is no step and no call to the engine, and the user can
    // press Next again to get the same question.
    answer(QMessageBox::No);
    EXPECT_EQ(step, "");
    EXPECT_THAT(engine->calls, IsEmpty());
    page->OnNext();
    answer(QMessageBox::Yes);
    EXPECT_EQ(step, "done");
    EXPECT_EQ(engine->folder, folder.path());
    EXPECT_EQ(content_on_disk(folder.native() / "a"), "the user's");
}

TEST_F(folder_pages, say_why_a_folder_cannot_be_synced) {
    folder.write("file");
    open<CWizardFinishDlg>();
    // Text 345 answers a path that starts at no root, and con, which Windows reserves for a
    // device. 332 answers the root and the home folder as a whole, 252 a path that names a file.
    const struct {
        std::string typed;
        std::uint32_t text;
    } cases[] = {{"Norvek", 345}, {"~/con", 345}, {"/", 332}, {"~/", 332}, {folder.native() / "file", 252}};
    for (const auto& [typed, text] : cases) {
        enter(typed);
        page->OnNext();
        EXPECT_EQ(control<QLabel>(1028)->text(), FormatLocaleString(text, {proposed_sync_folder()})) << typed;
    }
    // The engine keeps another folder, as it does once it has started, or its old data.
    enter(folder.native() / "new");
    // Switches off one ability at a time. Without takes_folders the set seems to succeed, but the
    // folder read back is not the new one; without can_reset the folder is set and the old data
    // stays. Both must end in text 468.
    for (bool* const ability : {&engine->takes_folders, &engine->can_reset}) {
        *ability = false;
        page->OnNext();
        *ability = true;
        EXPECT_EQ(control<QLabel>(1028)->text(), LoadLocaleString(468));
    }
    // Counts the starts alone, since the attempts above may well have set a folder or tried a
    // reset.
    EXPECT_EQ(std::ranges::count(engine->calls, "start"), 0);
    EXPECT_EQ(norvek.profile.GetUserAccount(), "");
    EXPECT_EQ(step, "");
}

// Somebody has cloned the project to ~/norvek.
TEST_F(folder_pages, do_not_sync_the_program) {
    const std::string home = std::getenv("HOME"), checkout = home + "/norvek";
    // The link leads to the folder of the running test, so the program lies inside the checkout.
    // Its name differs from the usual proposal, Norvek, only in case, and that is enough to make
    // the page propose Norvek Files.
    create_directory_symlink(read_symlink(std::filesystem::path("/proc/self/exe")).parent_path(), checkout);
    open<CWizardFinishDlg>();
    const QString other = to_qstring(home + "/Norvek Files");
    EXPECT_EQ(control<QLineEdit>(1001)->text(), other);
    enter("~/Norvek");
    page->OnNext();
    EXPECT_TRUE(control<QLabel>(1028)->text().contains(other));
    EXPECT_EQ(step, "");

    engine->folder = "C:\\Norvek"; // was removed, and the name now leads to the checkout
    open<CWizardSetConfigDlg>();
    // The old folder now leads to the program, so neither of the two choices that would keep it
    // may be offered.
    EXPECT_FALSE(control(1105)->isEnabled() || control(1106)->isEnabled());
    EXPECT_TRUE(control<QLabel>(1130)->text().contains(other));
    EXPECT_THAT(engine->calls, IsEmpty());
    // The link lies in the home folder and would change the proposal for later tests. Once it is
    // gone, the first name is free again.
    std::filesystem::remove(checkout);
    EXPECT_EQ(proposed_sync_folder(), to_qstring(home + "/Norvek"));
}

TEST_F(folder_pages, browse_for_the_place_of_a_new_folder) {
    open<CWizardFinishDlg>();
    control(1004)->click();
    // The page adds the name Norvek to the chosen place and must not double the slash: / gives
    // /Norvek, not //Norvek.
    for (const auto& [chosen, text] : {std::pair{folder.native().string() + "/", folder.native() / "Norvek"},
                                       {std::string("/"), "/Norvek"}}) {
        control(1000)->click();
        auto* const dialog = page->findChild<QFileDialog*>();
        ASSERT_TRUE(dialog);
        // Sends the signal of the dialog in place of a user who picks a folder. The dialog is then
        // closed and deleted, so that the second round finds its own.
        Q_EMIT dialog->fileSelected(to_qstring(chosen));
        dialog->close();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        EXPECT_EQ(to_utf8(control<QLineEdit>(1001)->text()), text);
        EXPECT_EQ(norvek.statistics.count.chosen_folder, text);
    }
}

TEST_F(folder_pages, go_on_with_the_old_folder_or_choose_another) {
    engine->folder = folder.path();
    open<CWizardSetConfigDlg>();
    EXPECT_TRUE(control<QLabel>(1129)->text().contains(to_qstring(folder.native().string())));
    norvek.IsChoosingFolder = true;
    // With no choice clicked, the page drops the old data and asks for another folder; syncing
    // must not start yet.
    page->OnNext();
    EXPECT_EQ(std::exchange(step, ""), "choose a folder");
    EXPECT_THAT(std::exchange(engine->calls, {}), ElementsAre("reset"));

    // 1105 keeps the folder but syncs it afresh, so the reset has to come before the start.
    control(1105)->click();
    page->OnNext();
    EXPECT_EQ(std::exchange(step, ""), "go on 2");
    EXPECT_THAT(std::exchange(engine->calls, {}), ElementsAre("reset", "start"));
    EXPECT_EQ(norvek.CurrentSyncFolder, folder.path());
    EXPECT_FALSE(norvek.IsChoosingFolder);

    // 1106 goes on with the old data: there is a question first, and then a start without a reset.
    control(1106)->click();
    page->OnNext();
    answer(QMessageBox::No);
    EXPECT_THAT(engine->calls, IsEmpty());
    page->OnNext();
    answer(QMessageBox::Yes);
    EXPECT_EQ(std::exchange(step, ""), "go on 2");
    EXPECT_THAT(engine->calls, ElementsAre("start"));
}

TEST_F(folder_pages, do_not_merge_with_old_data) {
    engine->folder = folder.path();
    engine->can_reset = false;
    open<CWizardSetConfigDlg>();
    // Both choices depend on the reset. When it answers S_FALSE they have to stop there, so the
    // calls are two resets and no start.
    for (const int choice : {1104, 1105}) {
        control(choice)->click();
        page->OnNext();
    }
    EXPECT_THAT(engine->calls, ElementsAre("reset", "reset"));
    EXPECT_EQ(control<QLabel>(1130)->text(), LoadLocaleString(468));
    EXPECT_EQ(step, "");
}

TEST_F(folder_pages, offer_the_old_folder_only_while_it_is_there) {
    engine->folder = folder.path("disk");
    open<CWizardSetConfigDlg>();
    EXPECT_FALSE(control(1105)->isEnabled());
    EXPECT_FALSE(control(1106)->isEnabled());
    create_directory(folder.native() / "disk"); // the disk is attached, and the user comes back to the window
    QEvent activated(QEvent::WindowActivate);
    // The page looks for the folder again when its window is activated. The event is sent by hand,
    // as no user switches windows here.
    QApplication::sendEvent(page.get(), &activated);
    control(1106)->click();
    page->OnNext();
    // The folder vanishes while the question is open, so Yes has to look once more before anything
    // reaches the engine.
    std::filesystem::remove(folder.native() / "disk");
    answer(QMessageBox::Yes);
    EXPECT_FALSE(control(1106)->isEnabled());
    EXPECT_THAT(engine->calls, IsEmpty());
    EXPECT_EQ(step, "");
}

TEST_F(folder_pages, record_the_old_folder_and_open_it) {
    const stand_in_program opener("xdg-open");
    engine->folder = folder.path();
    open<CWizardFinishDlgEx>();
    // Opening the page is enough to record the account and the folder; Next has not been pressed
    // yet.
    EXPECT_EQ(norvek.profile.GetUserAccount(), account);
    EXPECT_EQ(norvek.profile.GetUserSyncDir(), folder.path());
    EXPECT_TRUE(norvek.profile.IsUserFlagSet());
    page->OnNext();
    // The report holds the arguments in brackets. The folder must arrive as one native path,
    // though the engine stores it in the Windows form.
    EXPECT_EQ(opener.next_report(), "[" + folder.native().string() + "]");
    // Switches the opening off. The second Next on the same page must finish without another
    // report.
    control(1110)->click();
    page->OnNext();
    EXPECT_EQ(step, "done");
    EXPECT_FALSE(opener.has_report());
}

} // namespace
