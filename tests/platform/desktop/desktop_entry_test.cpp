/*
 * Writes desktop entries and has real desktop tools check and start them. The fixture puts the
 * configuration and data folders into a scratch folder and makes a named pipe there. Small shell
 * scripts stand in for the programs that are started: they write their path and arguments into the
 * pipe, and the test reads it to see what arrived. Other tests cover entries that the user has
 * disabled or replaced by a link.
 */
#include "platform/desktop/desktop_entry.h"

#include "platform/process/start_program.h"
#include "support/environment.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

namespace platform {
namespace {

class desktop_entries : public testing::Test {
protected:
    // Writes a program that reports its path and its arguments to `report_`, a line for each.
    std::string write_program(const std::string& name) const {
        // printf repeats its format for each argument, so an empty argument still shows as an
        // empty line. The shell waits in opening the pipe until the test reads it.
        folder_.write(name, "#!/bin/sh\nprintf '%s\\n' \"$0\" \"$@\" >'" + report_ + "'\n");
        permissions(folder_.native() / name, std::filesystem::perms::owner_all);
        return folder_.native() / name;
    }
    std::filesystem::path file(std::string_view name) const { return folder_.native() / "autostart" / name; }
    // Starts the entry as a desktop does. Returns what the program reports.
    std::string launch(const std::string& entry) const {
        const auto launched = run_program("gio", std::array{std::string("launch"), entry}, 60'000);
        // The pipe is read only after a successful start. Without a writer, opening it for reading
        // would block the test.
        return launched && launched->exit_code == 0 ? content_on_disk(report_) : "not started";
    }

    const scratch_folder folder_;
    const environment xdg_{{"XDG_CONFIG_HOME", "XDG_DATA_HOME"},
                           {{"XDG_CONFIG_HOME", folder_.native()}, {"XDG_DATA_HOME", folder_.native()}}};
    // Must stand between its neighbours: it is built from the folder's path, and the pipe below is
    // made from it.
    const std::string report_ = folder_.native() / "report"; // reading it waits for the writer
    const int pipe_ = mkfifo(report_.c_str(), 0600);
};

TEST_F(desktop_entries, start_programs_with_any_path_and_arguments) {
    // Each name serves as a folder of the program's path, as the entry's name and as an argument.
    // The names hold characters with a meaning to a shell, in an Exec key or in the file format
    // itself. The specification allows no equals sign in the program's path, which makes the two
    // names with one special.
    for (const char* const name :
         {"plain", "two  words", "\"quotes\" and 'more'", "100%", "%f %%u", "$HOME `id`",
          "\u6211\u7684 \u6587\u4EF6", "a=b", "%a=b", "~ & ; | # * ? ( ) < >", "line\nbreak\ttab"}) {
        const std::string program = write_program(std::string(name) + "/Norvek");
        ASSERT_TRUE(write_desktop_entry(entry_folder::autostart, "a.desktop",
                                        {name, program, {program, name, "\\a\\\\b\\", ""}}));
        const auto verdict =
            run_program("desktop-file-validate", std::array{file("a.desktop").string()}, 60'000);
        ASSERT_TRUE(verdict);
        // The validator also prints warnings that leave its exit code at 0, so the output has to
        // be empty too.
        EXPECT_EQ(verdict->output, "") << name;
        EXPECT_EQ(verdict->exit_code, 0) << name;
        EXPECT_EQ(launch(file("a.desktop")), program + "\n" + name + "\n\\a\\\\b\\\n\n");
    }
}

TEST_F(desktop_entries, start_the_launcher_if_there_is_one) {
    const std::string program = folder_.native() / "Norvek";
    EXPECT_EQ(launcher_of(program), program);
    folder_.write("norvek-launcher");
    // The file stands beside the program but has no right to be executed, so the program itself is
    // the answer. write_program below overwrites the file and adds that right.
    EXPECT_EQ(launcher_of(program), program); // it cannot be executed
    const std::string launcher = write_program("norvek-launcher");
    EXPECT_EQ(launcher_of(program), launcher);
}

TEST_F(desktop_entries, pass_the_chosen_files) {
    const std::string program = write_program("copy");
    // The last value makes the entry accept files. They have to follow the entry's own argument
    // -t.
    ASSERT_TRUE(write_desktop_entry(entry_folder::send_to, "a.desktop", {"Copy", "", {program, "-t"}, true}));
    const std::string chosen = folder_.native() / "a b";
    const std::string entry = folder_.native() / "Thunar/sendto/a.desktop";
    // Two files are passed, one with a space in its name. Both must reach a single start of the
    // program as separate, whole arguments.
    ASSERT_TRUE(run_program("gio", std::array{std::string("launch"), entry, chosen, program}, 60'000));
    EXPECT_EQ(content_on_disk(report_), program + "\n-t\n" + chosen + "\n" + program + "\n");
}

TEST_F(desktop_entries, are_offered_in_the_menu_and_on_the_desktop) {
    const std::string program = write_program("Norvek");
    const desktop_entry entry{"A", program, {program, "start"}, false, "Network;FileTransfer;"};
    const std::filesystem::path in_menu = folder_.native() / "applications/a.desktop";
    const std::filesystem::path icon = folder_.native() / "a.desktop";
    ASSERT_TRUE(write_desktop_entry(entry_folder::applications, "a.desktop", entry));
    ASSERT_TRUE(write_desktop_icon(icon, entry));
    const auto verdict = run_program("desktop-file-validate", std::array{in_menu.string()}, 60'000);
    ASSERT_TRUE(verdict);
    EXPECT_EQ(verdict->output, "");
    // The icon and the menu entry come from the same data and must not differ by a byte.
    EXPECT_EQ(content_on_disk(icon), content_on_disk(in_menu));
    EXPECT_EQ(status(icon).permissions(), std::filesystem::perms::owner_all);
    EXPECT_EQ(command_of_desktop_entry(entry_folder::applications, "a.desktop"), program + " start");
    // The entry was written to another folder, and a missing entry has an empty command.
    EXPECT_EQ(command_of_desktop_entry(entry_folder::autostart, "a.desktop"), "");
}

// XFCE starts such an icon without a warning.
TEST_F(desktop_entries, on_the_desktop_are_known_by_their_checksum) {
    write_program("bin/gio");
    // The script named gio comes first in the search path, so it is started in place of the real
    // one and reports the arguments it gets.
    const environment path{{"PATH"}, {{"PATH", (folder_.native() / "bin:").string() + std::getenv("PATH")}}};
    const std::string icon = folder_.native() / "a\nb.desktop";
    ASSERT_TRUE(write_desktop_icon(icon, {"A", "/a.png", {"/a"}}));
    EXPECT_EQ(content_on_disk(icon), "[Desktop Entry]\nType=Application\nName=A\nIcon=/a.png\nExec=/a\n");
    // The script cannot finish before this read opens the pipe, so the test passes only if
    // write_desktop_icon returns without waiting for it. The icon's name contains a line break and
    // therefore takes two lines of the report. The checksum belongs to the exact text expected
    // above: whoever changes that text must change the digits as well.
    EXPECT_EQ(content_on_disk(report_),
              (folder_.native() / "bin/gio").string() + "\nset\n" + icon +
                  "\nmetadata::xfce-exe-checksum\n"
                  "2f4267ae958ae42f7630115d8bee19e30fa99814f6f85fa10020ce1f13f24f93\n");
}

TEST_F(desktop_entries, can_be_disabled_by_the_user) {
    const auto is_enabled = [] { return is_desktop_entry_enabled(entry_folder::autostart, "a.desktop"); };
    const auto write = [] {
        return write_desktop_entry(entry_folder::autostart, "a.desktop", {"A", "/a.png", {"/a"}});
    };
    EXPECT_FALSE(is_enabled());
    EXPECT_TRUE(write());
    EXPECT_TRUE(is_enabled());
    const std::string original = content_on_disk(file("a.desktop"));
    // Either of these lines alone turns the entry off. Writing the entry again must turn it on and
    // still keep the user's X-Delay, a key that write_desktop_entry was not given.
    for (const char* const line : {"Hidden=true\n", "X-GNOME-Autostart-enabled=false\n"}) {
        folder_.write("autostart/a.desktop", original + line + "X-Delay=5\n");
        EXPECT_FALSE(is_enabled()) << line;
        EXPECT_TRUE(write());
        EXPECT_TRUE(is_enabled()) << line;
        EXPECT_TRUE(content_on_disk(file("a.desktop")).ends_with("X-Delay=5\n"));
    }
    EXPECT_TRUE(remove_desktop_entry(entry_folder::autostart, "a.desktop"));
    EXPECT_FALSE(exists(file("a.desktop")));
    // Removing an entry that is already gone counts as success.
    EXPECT_TRUE(remove_desktop_entry(entry_folder::autostart, "a.desktop"));
}

TEST_F(desktop_entries, keep_a_link_when_they_are_removed) {
    folder_.write("dotfiles/a.desktop", "# mine\n");
    create_directory(folder_.native() / "autostart");
    create_symlink("../dotfiles/a.desktop", file("a.desktop"));
    const desktop_entry entry{"A", "/a.png", {"/a"}};
    // The second round starts from what a removal leaves behind: a link to a file that still
    // exists but holds no enabled entry. Writing must work from that state as well.
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(write_desktop_entry(entry_folder::autostart, "a.desktop", entry));
        EXPECT_TRUE(is_desktop_entry_enabled(entry_folder::autostart, "a.desktop"));
        EXPECT_TRUE(remove_desktop_entry(entry_folder::autostart, "a.desktop"));
        EXPECT_FALSE(is_desktop_entry_enabled(entry_folder::autostart, "a.desktop"));
        EXPECT_TRUE(is_symlink(file("a.desktop")));
    }
    // Removal takes the entry out of the linked file but leaves the user's comment, so the target
    // is neither deleted nor emptied.
    EXPECT_TRUE(content_on_disk(folder_.native() / "dotfiles/a.desktop").starts_with("# mine\n"));
}

} // namespace
} // namespace platform
