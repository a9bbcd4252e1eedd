/*
 * Checks the entries through which the desktop starts the program, copies files into its folder
 * and shows the folder's icon. Each test gets its own settings folder through the XDG variables,
 * lets the functions write there, and compares the files with what a desktop would read. Entries
 * the user has written or disabled are put there first, to show that they are kept. Where a
 * desktop program takes part, gio is either run for real on the entry or replaced by a script.
 */
#include "client/shell/shell_integration.h"

#include "client/shell/stand_in_program.h"
#include "client/text/locale.h"
#include "platform/files/path.h"
#include "platform/process/module.h"
#include "platform/settings/registry.h"
#include "support/running_program.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace client {
namespace {

platform::registry_key key(std::string_view path) {
    return {platform::registry_root::current_user, path};
}

class shell_integration : public testing::Test {
protected:
    // Loaded before each test and released after it, so no test depends on what another has
    // loaded.
    shell_integration() { CLocaleModule::Instance().Load(2); }
    ~shell_integration() override { CLocaleModule::Instance().Release(); }

    std::string content(const char* file) const { return content_on_disk(settings_.native() / file); }

    const scratch_folder settings_;
    // Both variables name the same folder, so autostart, applications and Thunar/sendto lie side
    // by side in it. It has to be declared after settings_, whose path it reads.
    const environment xdg_{{"XDG_CONFIG_HOME", "XDG_DATA_HOME"},
                           {{"XDG_CONFIG_HOME", settings_.native()}, {"XDG_DATA_HOME", settings_.native()}}};
    const scratch_folder folder_; // the sync folder
};

TEST_F(shell_integration, starts_norvek_at_log_in_unless_the_user_has_switched_that_off) {
    const auto run = key("SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Run");
    EXPECT_FALSE(IsAutoStart());
    SetAutoStart(true);
    EXPECT_TRUE(IsAutoStart());
    // Switching it on writes two things: a value in the registry and an entry for the desktop.
    // Both have to vanish when it is switched off.
    EXPECT_EQ(run.read_text("Norvek"), '"' + platform::program_path() + "\" quickmere_auto_startup");
    const std::string entry = content("autostart/norvek.desktop");
    EXPECT_THAT(entry, HasSubstr("/norvek-launcher quickmere_auto_startup\n"));
    EXPECT_THAT(entry, HasSubstr("/Resources/zh-CN/Images/norvek-48.png\n"));

    // Hidden=true is how an autostart entry is disabled under the XDG standard. The registry value
    // is still there at this point, so the entry is what decides.
    settings_.write("autostart/norvek.desktop", entry + "Hidden=true\n");
    EXPECT_FALSE(IsAutoStart());
    SetAutoStart(true);
    EXPECT_TRUE(IsAutoStart());
    SetAutoStart(false);
    EXPECT_FALSE(IsAutoStart());
    EXPECT_EQ(run.read_text("Norvek"), std::nullopt);
    EXPECT_THAT(names_on_disk(settings_.native() / "autostart"), IsEmpty());
}

TEST_F(shell_integration, replaces_the_start_of_an_installation_unless_it_is_disabled) {
    const std::string file = "autostart/norvek.desktop", old = "[Desktop Entry]\nExec=/old/Norvek -package\n";
    // With no entry present, nothing may be created, or an update would switch the automatic start
    // on.
    ReplacePackageStart();
    EXPECT_FALSE(IsAutoStart());
    // The first entry runs another command, and the second runs the old program but is disabled.
    // Both must keep every character.
    for (const std::string& kept : {std::string("[Desktop Entry]\nExec=/my/own\n"), old + "Hidden=true\n"}) {
        settings_.write(file, kept);
        ReplacePackageStart();
        EXPECT_EQ(content(file.c_str()), kept);
    }
    settings_.write(file, old);
    ReplacePackageStart();
    EXPECT_THAT(content(file.c_str()), HasSubstr("/norvek-launcher quickmere_auto_startup\n"));
}

TEST_F(shell_integration, starts_through_this_launcher_whatever_started_another_norvek) {
    const scratch_folder desktop;
    // The desktop folder is looked up in user-dirs.dirs, so this line moves it to a scratch
    // folder.
    settings_.write("user-dirs.dirs", "XDG_DESKTOP_DIR=\"" + desktop.native().string() + "\"\n");
    const std::string icon = desktop.native() / "norvek.desktop";
    // Existing entries are corrected, but none are added.
    StartThroughLauncher();
    EXPECT_FALSE(IsAutoStart());
    EXPECT_FALSE(std::filesystem::exists(icon));

    const std::string group = "[Desktop Entry]\nComment=mine\nExec=";
    // One entry for each case: an old path that is replaced, a foreign command that stays although
    // its argument is ours, and a quoted launcher path with a space that must still be recognised.
    settings_.write("autostart/norvek.desktop", group + "/old/Norvek quickmere_auto_startup\n");
    settings_.write("applications/norvek.desktop", group + "/my/own quickmere_disk_startup\n");
    desktop.write("norvek.desktop", group + "\"/my programs/norvek-launcher\" quickmere_disk_startup\n");
    StartThroughLauncher();
    const std::string autostart = content("autostart/norvek.desktop");
    EXPECT_THAT(autostart, HasSubstr("/norvek-launcher quickmere_auto_startup\n"));
    // Just the command is exchanged; other lines of the entry belong to the user.
    EXPECT_THAT(autostart, HasSubstr("Comment=mine\n"));
    EXPECT_THAT(content("applications/norvek.desktop"), HasSubstr("Exec=/my/own quickmere_disk_startup\n"));
    EXPECT_THAT(content_on_disk(icon), HasSubstr("/norvek-launcher quickmere_disk_startup\n"));
}

TEST_F(shell_integration, offers_norvek_in_the_menu_and_on_a_desktop_that_is_not_synced) {
    const scratch_folder desktop;
    const std::string home = std::getenv("HOME");
    // An icon is expected if the desktop folder exists, lies outside the sync folder and is not
    // the home folder itself, which in user-dirs.dirs stands for having no desktop folder.
    const struct {
        std::string desktop;
        const char* sync_folder;
        bool has_icon;
    } cases[] = {
        {desktop.native(), "C:\\Norvek", true},
        {desktop.native(), "C:\\", false}, // the desktop would be synced
        {home, "C:\\Norvek", false},
        {home + "/missing", "C:\\Norvek", false},
    };
    for (const auto& [folder, sync_folder, has_icon] : cases) {
        settings_.write("user-dirs.dirs", "XDG_DESKTOP_DIR=\"" + folder + "\"\n");
        // Succeeds without an icon too, since the menu entry is written in each case.
        EXPECT_TRUE(CreateShortcut(sync_folder));
        // remove() tells whether the icon was there and also clears it away, which the second case
        // needs because it uses the same desktop folder as the first.
        EXPECT_EQ(std::filesystem::remove(std::filesystem::path(folder) / "norvek.desktop"), has_icon)
            << folder;
        EXPECT_THAT(content("applications/norvek.desktop"),
                    HasSubstr("/norvek-launcher quickmere_disk_startup\n"));
    }
}

TEST_F(shell_integration, offers_to_copy_files_into_the_folder) {
    // The percent sign and the spaces in the name have a meaning in the Exec line of an entry, so
    // they must be escaped there. The old a.txt forces the copy to deal with a name that is taken.
    folder_.write("100% my files/a.txt", "old");
    ASSERT_TRUE(CreateSendToShortcut(folder_.path("100% my files")));
    const std::string entry = settings_.native() / "Thunar/sendto/norvek.desktop";
    settings_.write("a.txt", "new");
    // `cp` ends after `gio`, which leaves its end to be seen in the pipe.
    const std::string copied = "gio launch '" + entry + "' '" + (settings_.native() / "a.txt").string() + "'";
    running_program copy(copied + " | cat");
    // No such line comes, so this reads until the output ends, which is when the copy is complete.
    copy.find_line("never written");
    EXPECT_EQ(content_on_disk(folder_.native() / "100% my files/a.txt"), "new");
    // The former file is kept as a numbered backup rather than overwritten.
    EXPECT_EQ(content_on_disk(folder_.native() / "100% my files/a.txt.~1~"), "old");
    EXPECT_TRUE(DeleteSendToShortcut());
    EXPECT_FALSE(std::filesystem::exists(entry));
}

TEST_F(shell_integration, gives_the_folder_an_icon_unless_the_user_has) {
    const std::string ours = "/Resources/zh-CN/Images/UserDirectory.png";
    // The script reports calls of "set" and answers others like a query. The loop leaves the last
    // argument in $last, which for a query is the folder: "users" has a picture of its own,
    // "moved" has ours from another installation, "new" has none.
    stand_in_program gio("gio", R"(for last; do :; done
        case $last in
        *users) icon=file:///cat.png ;;
        *moved) icon=file:///old/Resources/zh-CN/Images/UserDirectory.png ;;
        *) icon= ;;
        esac
        if [ "$1" = set ]; then report "$@"; else printf 'attributes:\n  metadata::custom-icon: %s\n' "$icon"; fi)");
    for (const char* const name : {"users", "moved", "new"}) folder_.write(std::string(name) + "/a");

    for (const char* const name : {"users", "moved", "new"}) WriteFolderDesktopIni(folder_.path(name));
    // No report is expected for "users"; as it was handled first, one would turn up here in place
    // of "moved".
    for (const char* const name : {"moved", "new"}) {
        const std::string report = gio.next_report();
        EXPECT_TRUE(report.starts_with("[set][" + (folder_.native() / name).string() +
                                       "][metadata::custom-icon]"
                                       "[file:///"))
            << report;
        EXPECT_TRUE(report.ends_with(ours + "]")) << report;
    }
    // "moved" comes last so that its report, read first, shows that the other two caused none.
    // "new" counts as having no icon because the script does not remember what was set.
    for (const char* const name : {"users", "new", "moved"}) RemoveFolderIcon(folder_.path(name));
    EXPECT_EQ(gio.next_report(),
              "[set][-d][" + (folder_.native() / "moved").string() + "][metadata::custom-icon]");
    // The icon is kept in the metadata alone, so no file may appear in the user's folder.
    EXPECT_THAT(names_on_disk(folder_.native() / "new"), ElementsAre("a"));
}

} // namespace
} // namespace client
