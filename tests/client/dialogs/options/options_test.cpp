/*
 * Tests the options dialog against an engine that remembers the speed limits and the proxy it is
 * given. The tests fill in controls found by number, press OK, Apply or Cancel, and then look at
 * the engine, the stored settings, the auto start and the side bar. Opening the dialog again
 * replaces the previous one, which shows what has been kept. The fixture points the XDG folders to
 * a scratch folder and records the messages that reach the main window.
 */
#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/options/option_dialog.h"
#include "client/event_loop.h"
#include "client/messages.h"
#include "client/offscreen_application.h"
#include "client/shell/shell_integration.h"
#include "client/start/message_pump.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "client/window/account_engine.h"
#include "plugin_support/url/proxy_info.h"
#include "shell/common/virtual_disk.h"
#include "support/scratch_folder.h"

#include <QAbstractButton>
#include <QClipboard>
#include <QComboBox>
#include <QLineEdit>
#include <QPointer>
#include <QSpinBox>
#include <gmock/gmock.h>

namespace {

using namespace client;
using plugin_support::proxy_info;
using testing::ElementsAre;
using testing::IsEmpty;

// control() turns these values into object names, so they must match the names that the dialog
// gives its controls.
enum control_id {
    ok = 1,
    cancel = 2,
    apply = 1005,
    login_status = 1006,
    sign_out = 1007,
    notices = 1008,
    auto_start = 1009,
    sync_folder = 1010,
    side_bar = 1069,
    download_limit = 1001,
    upload_limit = 1002,
    needs_login = 1003,
    no_proxy = 1046,
    system_proxy = 1047,
    own_proxy = 1048,
    proxy_type = 1049,
    host = 1050,
    port = 1051,
    user = 1052,
    password = 1053,
};

// Keeps the speed limits and the proxy.
class option_engine final : public account_engine {
public:
    // The dialog shows a limit of -1 as 0 and hands 0 back as -1; the tests below rely on both
    // directions.
    std::int32_t download = -1, upload = -1, use_system = 0;
    proxy_info proxy;
    // Tells a proxy that was set again to the same value from one that was not set at all.
    int proxies_set = 0;

private:
    // The comma operator stores the limit first and then yields S_OK as the result.
    HRESULT SetDownloadSpeedLimit(std::int32_t limit) override { return download = limit, S_OK; }
    HRESULT SetUploadSpeedLimit(std::int32_t limit) override { return upload = limit, S_OK; }
    HRESULT GetDownloadSpeedLimit(std::int32_t* limit) override { return *limit = download, S_OK; }
    HRESULT GetUploadSpeedLimit(std::int32_t* limit) override { return *limit = upload, S_OK; }
    HRESULT SetProxy(const proxy_record* record, std::int32_t system) override {
        proxy = proxy_info::from_record(*record).value();
        use_system = system;
        ++proxies_set;
        return S_OK;
    }
    HRESULT GetProxy(proxy_record* record, std::int32_t* system) override {
        *system = use_system;
        // A proxy that cannot be written into the record is reported as S_FALSE, which still
        // counts as success for the SUCCEEDED macro.
        return proxy.to_record(*record) ? S_OK : S_FALSE;
    }
};

class options : public testing::Test {
protected:
    options() {
        CLocaleModule::Instance().Load(0);
        norvek.service.use(engine);
        norvek.observer->MainWindowHandle = main_window_.get();
        // Without a folder the dialog disables the side bar's box, so the tests that click it
        // depend on this line.
        norvek.CurrentSyncFolder = folder.path();
    }

    void open() {
        // The new dialog is built before the assignment destroys the old one, so for a moment both
        // exist.
        dialog = std::make_unique<COptionDlg>(norvek);
        open_window(*dialog);
    }
    template <class Control = QAbstractButton>
    Control* control(control_id id) const {
        return dialog->findChild<Control*>(QString::number(id));
    }
    void click(control_id id) const { control(id)->click(); }
    // As with the keyboard, so that the field can refuse it.
    void enter(control_id id, const QString& text) const {
        control<QLineEdit>(id)->selectAll();
        // insert() replaces the selection and runs the field's validator, which setText() would
        // bypass. A refused text leaves the old one in place.
        control<QLineEdit>(id)->insert(text);
    }
    QString text(control_id id) const { return control<QLineEdit>(id)->text(); }
    int number(control_id id) const { return control<QSpinBox>(id)->value(); }
    bool is_enabled(control_id id) const { return control<QWidget>(id)->isEnabled(); }
    bool is_checked(control_id id) const { return control(id)->isChecked(); }

private:
    const scratch_folder data_;
    // Must come after data_, whose path it reads, and before the members that use the settings, so
    // that the tests do not touch the user's own.
    const environment xdg_{{"XDG_CONFIG_HOME", "XDG_DATA_HOME"},
                           {{"XDG_CONFIG_HOME", data_.native()}, {"XDG_DATA_HOME", data_.native()}}};
    const offscreen_application application_;
    const message_pump messages_;
    const platform::unique_handle main_window_ = platform::create_window(
        "", "", [this](const platform::window_message& message) { posted.push_back(message.number); });

protected:
    std::vector<std::uint32_t> posted; // to the main window
    const scratch_folder folder;
    const com_ptr<option_engine> engine = platform::make_object<option_engine>();
    program norvek;
    std::unique_ptr<COptionDlg> dialog;
};

TEST_F(options, apply_only_the_pages_that_have_changed) {
    open();
    EXPECT_FALSE(is_enabled(apply));
    // OK on an untouched dialog must not hand the proxy over; the count of 0 below covers this
    // round as well as the cancelled one.
    click(ok);
    open();
    // A click toggles a box, so after these three the notices are off, and the auto start and the
    // side bar are on.
    for (const control_id box : {notices, auto_start, side_bar}) click(box);
    control<QSpinBox>(upload_limit)->setValue(7);
    click(cancel);
    EXPECT_FALSE(IsAutoStart() || shell::IsVirtualDiskRegistered());
    EXPECT_EQ(engine->proxies_set, 0);

    open();
    for (const control_id box : {notices, auto_start, side_bar}) click(box);
    EXPECT_TRUE(is_enabled(apply));
    click(apply);
    EXPECT_FALSE(is_enabled(apply));
    EXPECT_TRUE(IsAutoStart() && shell::IsVirtualDiskRegistered());
    EXPECT_FALSE(norvek.observer->EnableTaskbarTips);
    EXPECT_FALSE(norvek.statistics.count.taskbar_tips_kept);
    EXPECT_EQ(engine->proxies_set, 0);
    // Reads the settings afresh, which proves that Apply has stored them and not just changed them
    // in memory.
    CAppsetting stored;
    stored.Load();
    EXPECT_FALSE(stored.EnableTaskbarTips);

    // The box for the auto start is still ticked in the open dialog. Only the page with the limits
    // changes after this, so OK must leave the general page alone and not switch the auto start on
    // again.
    SetAutoStart(false); // by the user, meanwhile
    control<QSpinBox>(upload_limit)->setValue(7);
    click(ok);
    EXPECT_EQ(engine->upload, 7);
    // The limits and the proxy are passed on together, so a new upload limit alone also sets the
    // proxy once.
    EXPECT_EQ(engine->proxies_set, 1);
    EXPECT_FALSE(IsAutoStart());

    open();
    EXPECT_TRUE(is_checked(side_bar));
    EXPECT_FALSE(is_checked(notices) || is_checked(auto_start));
    click(side_bar);
    click(ok);
    EXPECT_FALSE(shell::IsVirtualDiskRegistered());
}

TEST_F(options, put_no_folder_into_the_side_bar_before_one_is_chosen) {
    norvek.CurrentSyncFolder.clear();
    open();
    EXPECT_FALSE(is_enabled(side_bar));
    // The field proposes a folder although none has been chosen yet.
    EXPECT_TRUE(text(sync_folder).endsWith("/Norvek"));
    // Changes another box on the same page, so that OK applies the page and could register the
    // side bar by mistake.
    click(auto_start);
    click(ok);
    EXPECT_FALSE(shell::IsVirtualDiskRegistered());
}

TEST_F(options, say_who_is_logged_in) {
    // Opens a new dialog for each answer of the engine, because the login is shown as it was on
    // opening.
    const auto expect = [&](int result, std::uint32_t text, bool can_sign_out) {
        engine->answer(result);
        open();
        EXPECT_EQ(control<QLabel>(login_status)->text(),
                  FormatLocaleString(text, {to_qstring(engine->name)}));
        EXPECT_EQ(is_enabled(sign_out), can_sign_out);
    };
    expect(4, 321, true);
    expect(0, 226, true);
    expect(2, 492, true);
    // The same answer, 2, now leads to another text, and there is nothing left to sign out from.
    engine->digest.clear();
    expect(2, 211, false);
}

TEST_F(options, sign_out_and_leave_the_files) {
    folder.write("a", "text");
    norvek.profile.SetUserAccount(engine->name);
    shell::RegisterVirtualDisk("Norvek", folder.path());
    const auto answer = [&](QMessageBox::StandardButton button) {
        click(sign_out);
        const QPointer question = dialog->findChild<QMessageBox*>();
        // The click is queued, so that the box is closed and deleted from within the event loop
        // that run_until() runs.
        QTimer::singleShot(0, question, [&] { question->button(button)->click(); });
        EXPECT_TRUE(run_until([&] { return !question; }));
    };
    open();
    answer(QMessageBox::No);
    EXPECT_THAT(engine->calls, IsEmpty());
    // Makes the engine fail to forget the account. The dialog must then report it and neither
    // restart nor end the program.
    engine->forgets = false;
    answer(QMessageBox::Yes);
    const auto* const notice = dialog->findChild<QMessageBox*>();
    ASSERT_TRUE(notice);
    EXPECT_EQ(notice->text(), LoadLocaleString(468));
    // Otherwise findChild() in the next answer() could find this notice in place of the question.
    delete notice;
    EXPECT_FALSE(norvek.RestartOnExit);
    engine->forgets = true;
    answer(QMessageBox::Yes);
    // The message arrives through the event loop, so it has to be waited for.
    EXPECT_TRUE(run_until([&] { return !posted.empty(); }));
    EXPECT_THAT(posted, ElementsAre(end_program));
    EXPECT_TRUE(norvek.RestartOnExit);
    EXPECT_FALSE(dialog->isVisible());
    // Yes was pressed twice, but the failed attempt leaves no entry.
    EXPECT_THAT(engine->calls, ElementsAre("forget"));
    EXPECT_EQ(norvek.profile.GetUserAccount(), "");
    EXPECT_FALSE(shell::IsVirtualDiskRegistered());
    EXPECT_THAT(names_on_disk(folder.native()), ElementsAre("a"));
}

TEST_F(options, open_without_an_engine) {
    norvek.service.Uninit();
    open();
    EXPECT_FALSE(is_enabled(sign_out));
    click(own_proxy);
    // There is nothing to compare afterwards; the test passes if OK copes with a missing engine.
    click(ok);
}

// A proxy that the engine has, and how it is shown.
struct stored_proxy {
    proxy_info proxy;
    int use_system;
    control_id mode;
    // The type is an index into the list of types, where -1 means that none is selected.
    int type, port;
    bool needs_login;
};

TEST_F(options, show_the_limits_and_the_proxy_of_the_engine) {
    // Type 1 is entry 1 of the list, while type 3 has no entry and selects none. The third case,
    // with port 65535, keeps its mode but shows type 0, port 80 and no login; the fourth, with
    // port 65534, shows that port. With the system's proxy, the stored host and port are not shown
    // either.
    const stored_proxy cases[] = {
        {{}, 0, no_proxy, 0, 80, false},
        {{1, "h", 1080, "u", "p"}, 0, own_proxy, 1, 1080, true},
        {{2, "h", 65535, "u", ""}, 0, own_proxy, 0, 80, false},
        {{3, "h", 65534, "", ""}, 0, own_proxy, -1, 65534, false},
        {{2, "h", 0, "", ""}, 1, system_proxy, 0, 80, false},
    };
    for (const stored_proxy& stored : cases) {
        engine->proxy = stored.proxy;
        engine->use_system = stored.use_system;
        open();
        EXPECT_TRUE(is_checked(stored.mode));
        EXPECT_EQ(control<QComboBox>(proxy_type)->currentIndex(), stored.type);
        EXPECT_EQ(number(port), stored.port);
        EXPECT_EQ(is_checked(needs_login), stored.needs_login);
        EXPECT_EQ(is_enabled(host), stored.mode == own_proxy);
        EXPECT_EQ(is_enabled(password), stored.needs_login);
        EXPECT_EQ(number(download_limit), 0);
    }
}

TEST_F(options, pass_the_limits_and_the_proxy_to_the_engine) {
    // In UTF-8 the last letter takes two bytes, so this makes 253 + 2 = 255 bytes in 254
    // characters. One byte more is refused, as another test shows with 128 such letters, which
    // take 256.
    const std::string longest = std::string(253, 'x') + "\u00e9";
    open();
    control<QSpinBox>(download_limit)->setValue(100);
    click(own_proxy);
    // The blank and the line break around the host must be gone when it reaches the engine.
    enter(host, " proxy.example\n");
    control<QComboBox>(proxy_type)->setCurrentText("SOCK");
    control<QSpinBox>(port)->setValue(65535);
    click(needs_login);
    enter(user, QStringLiteral("\u674e"));
    enter(password, to_qstring(longest));
    click(apply);
    EXPECT_EQ(engine->download, 100);
    // The upload limit was left at 0 in the dialog and so arrives as -1.
    EXPECT_EQ(engine->upload, -1);
    EXPECT_EQ(engine->proxy, (proxy_info{1, "proxy.example", 65535, "\u674e", longest}));

    // Without a login, user and password are passed on empty, although both were entered before.
    click(needs_login);
    EXPECT_FALSE(is_enabled(user));
    control<QSpinBox>(download_limit)->setValue(0);
    click(apply);
    EXPECT_EQ(engine->download, -1);
    EXPECT_EQ(engine->proxy, (proxy_info{1, "proxy.example", 65535, "", ""}));

    click(system_proxy);
    click(apply);
    EXPECT_EQ(engine->use_system, 1);
    // The host entered earlier is not passed on with this mode; what remains is an empty proxy
    // with port 80.
    EXPECT_EQ(engine->proxy, proxy_info{.port = 80});
    click(no_proxy);
    click(apply);
    EXPECT_EQ(engine->use_system, 0);
    EXPECT_EQ(engine->proxy, proxy_info{.port = 80});
}

TEST_F(options, take_a_proxy_as_it_is_pasted) {
    const struct {
        const char* pasted;
        proxy_info proxy;
    } cases[] = {
        {" http://proxy.example.org:3128/\n", {2, "proxy.example.org", 3128}},
        {"proxy.example.org:1080", {1, "proxy.example.org", 1080}},
        {"http://proxy.example.org", {2, "proxy.example.org", 8000}},
        {"proxy.example.org", {1, "proxy.example.org", 8000}},
        {"socks5://proxy.example.org:1080", {1, "proxy.example.org", 1080}},
    };
    for (const auto& [pasted, proxy] : cases) {
        open();
        click(own_proxy);
        control<QComboBox>(proxy_type)->setCurrentText("SOCK");
        control<QSpinBox>(port)->setValue(8000);
        enter(host, pasted);
        click(apply);
        EXPECT_EQ(engine->proxy, proxy) << pasted;
        EXPECT_EQ(text(host), "proxy.example.org") << pasted;
    }
}

TEST_F(options, keep_the_engines_proxy_if_no_host_is_given) {
    engine->proxy = {2, "h", 8080, "", ""};
    open();
    // The blank is trimmed, which leaves no host. Apply then switches the dialog to no proxy
    // without calling the engine, and the OK that follows has nothing left to pass on.
    enter(host, " ");
    click(apply);
    EXPECT_TRUE(is_checked(no_proxy));
    click(ok);
    EXPECT_EQ(engine->proxies_set, 0);
}

TEST_F(options, refuse_what_the_engine_cannot_keep) {
    open();
    click(own_proxy);
    click(needs_login);
    for (const control_id field : {host, user, password}) {
        enter(field, "old");
        // The 128 letters take 256 bytes in UTF-8, one more than the longest text that the fields
        // accept.
        enter(field, QString(128, QChar(0xe9)));
        EXPECT_EQ(text(field), "old");
    }
    enter(user, "a;b"); // would be read back as user and password
    EXPECT_EQ(text(user), "old");
    enter(password, "a;b");
    EXPECT_EQ(text(password), "a;b");

    control<QSpinBox>(port)->setValue(8080);
    // Types into the line edit inside the spin box, because setValue() would skip the reading of
    // the text. interpretText() reads it as leaving the field would, and a wrong text brings back
    // 8080. The accepted ports thus run from 1 to 65535.
    auto* const typed = control<QSpinBox>(port)->findChild<QLineEdit*>();
    for (const char* const wrong : {"", "0", "65536", "x"}) {
        typed->selectAll();
        typed->insert(wrong);
        control<QSpinBox>(port)->interpretText();
        EXPECT_EQ(number(port), 8080) << wrong;
    }
}

TEST_F(options, show_the_proxys_password_to_nobody) {
    engine->proxy = {2, "h", 80, "u", "secret"};
    open();
    auto* const field = control<QLineEdit>(password);
    // Puts a known text there first, so that a copy or a cut that does get through is noticed.
    QApplication::clipboard()->setText("other");
    field->selectAll();
    field->copy();
    field->cut();
    EXPECT_EQ(QApplication::clipboard()->text(), "other");
    EXPECT_FALSE(field->displayText().contains("secret"));
}

} // namespace
