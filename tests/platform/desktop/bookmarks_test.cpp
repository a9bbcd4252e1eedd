/*
 * Checks that one bookmark line can be added, found, replaced and removed in GTK's bookmarks file
 * without changing anything else in it. The fixture points XDG_CONFIG_HOME at a scratch folder, so
 * the functions under test and the helpers work on the same file. A test writes a starting text,
 * calls the functions and compares the whole file.
 */
#include "platform/desktop/bookmarks.h"

#include "support/environment.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

namespace platform {
namespace {

class bookmarks : public testing::Test {
protected:
    void write(std::string_view text) const { settings_.write("gtk-3.0/bookmarks", text); }
    std::string text() const { return content_on_disk(settings_.native() / "gtk-3.0/bookmarks"); }
    // Gives no line break at the end, because whether the last line has one is part of what the
    // tests check.
    std::string line(const std::string& label) const {
        return "file://" + settings_.native().string() + "/My%20files " + label;
    }

    // Comes first because the two members below are initialised from its path.
    const scratch_folder settings_;
    const environment xdg_{{"XDG_CONFIG_HOME"}, {{"XDG_CONFIG_HOME", settings_.native()}}};
    const bookmark ours_{settings_.path("My files"), "Norvek"};
};

TEST_F(bookmarks, gives_back_the_users_file_as_it_was) {
    const std::string users_own = line("Mine") + "\n" + line("Norvek"); // the second is like ours
    for (const std::string& old :
         {std::string(), std::string("\n"), std::string("file:///a"), std::string("sftp://x/ \xFF\r\n\n"),
          users_own, users_own + "\nfile:///b B\n"}) {
        write(old);
        EXPECT_TRUE(add_bookmark(ours_));
        // Exactly one line break is added: after our line if the old text is empty or ends with
        // one, otherwise before our line. That is how removal can restore a last line without a
        // line break.
        EXPECT_EQ(text().size(), old.size() + line("Norvek").size() + 1);
        EXPECT_TRUE(has_bookmark(ours_));
        EXPECT_TRUE(remove_bookmark(ours_));
        EXPECT_EQ(text(), old);
    }
}

TEST_F(bookmarks, replaces_its_own_line_only) {
    write(line("Mine") + "\n" + line("Norvek") + "\nfile:///b\n");
    const bookmark moved{settings_.path("Other"), "Norvek"};
    EXPECT_TRUE(add_bookmark(moved, ours_));
    const std::string new_line = "file://" + settings_.native().string() + "/Other Norvek";
    EXPECT_EQ(text(), line("Mine") + "\n" + new_line + "\nfile:///b\n");

    // The line to replace is no longer there, so the new one is appended.
    EXPECT_TRUE(add_bookmark(ours_, ours_)); // which the user has removed
    EXPECT_EQ(text(), line("Mine") + "\n" + new_line + "\nfile:///b\n" + line("Norvek") + "\n");
}

TEST_F(bookmarks, recognises_a_line_that_another_program_has_written_anew) {
    // %4d is an M, so the line names the same file in another spelling. Paths must be compared
    // decoded.
    write("file://" + settings_.native().string() + "/%4dy%20files Norvek\n");
    EXPECT_TRUE(has_bookmark(ours_));
    write(line("Renamed"));
    EXPECT_FALSE(has_bookmark(ours_));
    EXPECT_TRUE(remove_bookmark(ours_));
    EXPECT_EQ(text(), line("Renamed"));
}

TEST_F(bookmarks, keeps_a_link_to_the_file) {
    settings_.write("dotfiles/bookmarks", "file:///a\n");
    create_directory(settings_.native() / "gtk-3.0");
    create_symlink("../dotfiles/bookmarks", settings_.native() / "gtk-3.0/bookmarks");
    EXPECT_TRUE(add_bookmark(ours_));
    EXPECT_TRUE(is_symlink(settings_.native() / "gtk-3.0/bookmarks"));
    EXPECT_EQ(content_on_disk(settings_.native() / "dotfiles/bookmarks"), "file:///a\n" + line("Norvek\n"));
}

} // namespace
} // namespace platform
