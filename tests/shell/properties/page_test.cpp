/*
 * Shows the property page of the virtual disk in an offscreen Qt application and checks its texts,
 * its chart, its checkbox and its layout. A test first stores the user's data in the profile and
 * starts the program if it needs to, then calls open() to build a sheet with a new page, and reads
 * the controls through their numbers. The fixture removes what was stored, so that the tests do
 * not affect each other.
 */
#include "client/dialogs/picture_sheets.h"
#include "client/dialogs/readable.h"
#include "client/event_loop.h"
#include "client/offscreen_application.h"
#include "interfaces/desktop/main_window.h"
#include "platform/files/whole_file.h"
#include "platform/ipc/window.h"
#include "plugin_support/files/folders.h"
#include "shell/common/conversions.h"
#include "shell/common/locale.h"
#include "shell/common/user_profile.h"
#include "shell/common/virtual_disk.h"
#include "shell/program/property_sheet.h"
#include "shell/properties/norvek_shell_prop.h"
#include "shell/properties/pie_chart.h"
#include "support/scratch_folder.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QDir>
#include <QLineEdit>
#include <QPushButton>
#include <gtest/gtest.h>

namespace pellory {
namespace {

// Stands for what the user has selected and answers only whether it contains files: S_FALSE for
// the virtual disk, S_OK for files.
class selection final : public platform::com_object<IDataObject> {
public:
    explicit selection(HRESULT has_files) : has_files_(has_files) {}
    HRESULT HasFiles() override { return has_files_; }

private:
    const HRESULT has_files_;
};

// The property sheet of the virtual disk, with the page.
class page_test : public testing::Test {
protected:
    explicit page_test(const desktop& which = desktops[0])
        : language_({"LANG", "LC_ALL", "LC_MESSAGES", "LANGUAGE"}, {{"LANG", which.language}}),
          application_(which.scale) {}
    ~page_test() override {
        // The sheet holds the page, so it has to go before the count of living objects is checked.
        sheet_.reset();
        EXPECT_EQ(platform::can_unload_now(), S_OK) << "The page has not been released.";
        // The texts belong to one instance that all tests share, and the next test may use another
        // language.
        shell::CLocaleModule::Instance().Release();
        platform::delete_whole_file(plugin_support::get_app_data_dir(/*create=*/false, /*common=*/false) +
                                    "bin\\user.db");
    }

    void start_program() { main_window_ = platform::create_window(main_window_name, main_window_name, {}); }

    // May be called repeatedly in a test: emplace destroys the former sheet, so the new page reads
    // the data as they are now.
    void open() {
        sheet_.emplace("Norvek Properties");
        const auto page = platform::make_object<CNorvekShellProp>();
        EXPECT_EQ(page->Initialize(platform::make_object<selection>(S_FALSE).get()), S_OK);
        // Returning true tells the page that it was taken over.
        EXPECT_EQ(page->AddPages([&](const property_page& added) { return sheet_->add(added), true; }), S_OK);
    }

    // The number has to belong to a line edit or a label of the open sheet, since the control is
    // used without a check for null.
    QString text(int id) const {
        const auto* const control = sheet_->findChild<QWidget*>(QString::number(id));
        const auto* const edit = qobject_cast<const QLineEdit*>(control);
        return edit ? edit->text() : qobject_cast<const QLabel*>(control)->text();
    }
    QColor color_of_chart() const {
        // The chart fills counter-clockwise from three o'clock, so the point just below that is
        // among the last to be filled. In a round chart 120 pixels wide it lies 30 pixels right of
        // the centre and 5 below, at about 350 degrees, and takes the used colour only from about
        // 97 percent on.
        const QPixmap chart = sheet_->findChild<QWidget*>("1122")->grab();
        return chart.toImage().pixelColor(chart.width() * 3 / 4,
                                          chart.height() / 2 + 5); // right below three o'clock
    }
    QPushButton& button(QDialogButtonBox::StandardButton which) const {
        return *sheet_->findChild<QDialogButtonBox*>()->button(which);
    }

private:
    // Comes before the application, so that the language is set when Qt starts.
    const environment language_;
    const offscreen_application application_;
    // Empty until start_program() is called, so a test begins with a program that does not run.
    platform::unique_handle main_window_;

protected:
    const shell::user_profile profile_ = shell::user_profile::InitUserProfile();
    std::optional<shell::property_sheet> sheet_;
};

TEST_F(page_test, shows_the_account_only_while_the_program_runs_with_a_user) {
    // The page is expected to show this long path as shown_path gives it, not necessarily as it is
    // stored.
    const std::string folder = "C:\\Norvek\\" + std::string(200, 'x');
    profile_.SetUserAccount("<b>a@b.c");
    profile_.SetUserSyncDir(folder);
    profile_.SetUserFlag("Y");
    profile_.write_space(35, 100);
    const auto shows_nothing = [&] {
        open();
        return text(1129).startsWith("Norvek is not running") && text(1116) == "......" &&
               text(1119) == "......" && text(1121) == "......" && text(1126).isEmpty() &&
               sheet_->findChild<QWidget*>("1122")->isHidden();
    };
    // Each condition is missing once: here the flag is set but the program does not run, and below
    // the program runs but the flag is N.
    EXPECT_TRUE(shows_nothing());
    start_program();
    profile_.SetUserFlag("N");
    EXPECT_TRUE(shows_nothing());

    profile_.SetUserFlag("Y");
    open();
    EXPECT_EQ(text(1129), "<b>a@b.c");
    EXPECT_EQ(text(1116), "35B  35.0%");
    EXPECT_EQ(text(1119), "65B  65.0%");
    EXPECT_EQ(text(1121), "100B");
    EXPECT_EQ(text(1126), shell::shown_path(folder));
    EXPECT_EQ(color_of_chart(), free_color);

    // Without an account name the page says that the program is not running, but still shows the
    // space, because the flag is set.
    profile_.SetUserAccount("");
    open();
    EXPECT_TRUE(text(1129).startsWith("Norvek is not running"));
    EXPECT_EQ(text(1121), "100B");
}

TEST_F(page_test, shows_an_account_that_is_nearly_full_as_full) {
    start_program();
    profile_.SetUserFlag("Y");
    // This is 99.96 percent, which has to be rounded up to 100 and not cut off to 99.
    profile_.write_space(99'960, 100'000);
    ASSERT_EQ(profile_.GetUserPe(), 100);
    open();
    EXPECT_EQ(color_of_chart(), used_color);
}

TEST_F(page_test, removes_the_virtual_disk_once_and_only_if_asked) {
    const scratch_folder settings, folder;
    const environment xdg({"XDG_CONFIG_HOME"}, {{"XDG_CONFIG_HOME", settings.native()}});
    // Looks the box up on each call, since open() replaces the sheet and its controls.
    const auto box = [&] { return sheet_->findChild<QCheckBox*>("1127"); };
    const auto add_disk = [&] { return shell::RegisterVirtualDisk("Norvek", folder.path()); };
    ASSERT_TRUE(add_disk());
    open();
    EXPECT_FALSE(button(QDialogButtonBox::Apply).isEnabled());
    box()->click();
    // Cancel has to drop the tick, so the disk stays.
    button(QDialogButtonBox::Cancel).click();
    EXPECT_TRUE(shell::IsVirtualDiskRegistered());

    open();
    box()->click();
    // The second click takes the first one back, so Ok has nothing to do.
    box()->click();
    button(QDialogButtonBox::Ok).click();
    EXPECT_TRUE(shell::IsVirtualDiskRegistered());

    open();
    box()->click();
    button(QDialogButtonBox::Apply).click();
    EXPECT_FALSE(shell::IsVirtualDiskRegistered());
    // The choice was already carried out by Apply. The disk is added again to show that Ok does
    // not remove it a second time.
    ASSERT_TRUE(add_disk());
    button(QDialogButtonBox::Ok).click();
    EXPECT_TRUE(shell::IsVirtualDiskRegistered());
    // The disk is still registered at this point, so the test removes it itself.
    shell::UnregisterVirtualDisk();
}

TEST_F(page_test, has_its_own_texts_if_the_library_of_texts_is_missing) {
    sheet_.emplace("");
    const auto page = platform::make_object<CNorvekShellProp>();
    // Released between making the page and adding it, which is why open() is not used here. The
    // texts then have to come from the page's own code.
    shell::CLocaleModule::Instance().Release();
    page->AddPages([&](const property_page& added) {
        EXPECT_EQ(added.title, u"常规");
        return sheet_->add(added), true;
    });
    EXPECT_EQ(text(1129), "Tollamir未启动");
    EXPECT_EQ(sheet_->findChild<QCheckBox*>("1127")->text(), "禁止添加虚拟磁盘");
}

TEST_F(page_test, is_not_added_to_files) {
    const auto page = platform::make_object<CNorvekShellProp>();
    // S_OK says that files are selected, which is what the page refuses. The fixture's destructor
    // later checks that no page is left over.
    EXPECT_EQ(page->Initialize(platform::make_object<selection>(S_OK).get()), E_FAIL);
    EXPECT_EQ(page->AddPages([](const property_page&) { return false; }), S_OK); // refused, so released
}

class every_desktop : public page_test, public testing::WithParamInterface<desktop> {
protected:
    every_desktop() : page_test(GetParam()) {
        // The base class has already created the application, which the look and Qt's texts apply
        // to.
        GetParam().set_look();
        shell::load_qt_texts(qt_texts_);
    }

private:
    QTranslator qt_texts_;
};

// With NORVEK_PICTURES=FOLDER it also saves there what the page looks like.
TEST_P(every_desktop, shows_the_page_in_full) {
    const char* const pictures = std::getenv("NORVEK_PICTURES");
    std::optional<picture_sheets> sheets;
    // Without the variable, or if the folder cannot be made, no pictures are taken and only the
    // checks run.
    if (pictures && QDir().mkpath(pictures))
        sheets.emplace(QString(pictures) + "/properties_" + GetParam().name,
                       GetParam().is_dark ? "black" : "darkgray");
    profile_.SetUserAccount("somebody.with.a.long.name@mail.example.com");
    profile_.SetUserSyncDir("C:\\Norvek");
    profile_.SetUserFlag("Y");
    // The total is 10 GiB, which does not fit into 32 bits; the used part is about 34.5 percent of
    // it.
    profile_.write_space(3'700'000'000, 10'737'418'240);
    // The stopped program comes first, because the window stays open until the test ends.
    for (const bool is_running : {false, true}) {
        if (is_running) start_program();
        open();
        sheet_->show();
        run_for(1); // lays it out
        EXPECT_EQ(clipped_texts(*sheet_), "");
        EXPECT_EQ(shared_keys(*sheet_), "");
        if (sheets) sheets->add(sheet_->grab());
    }
}

INSTANTIATE_TEST_SUITE_P(desktops, every_desktop, testing::ValuesIn(desktops),
                         testing::PrintToStringParamName());

} // namespace
} // namespace pellory
