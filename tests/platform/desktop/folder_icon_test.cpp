/*
 * Reads and sets folder icons through a shell script named gio that is first in the search path.
 * The script's output, exit code or delay stands for the cases that a caller can meet.
 */
#include "platform/desktop/folder_icon.h"

#include "support/environment.h"
#include "support/fast_clock.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

namespace platform {
namespace {

// A program `gio` that a test provides.
class folder_icons : public testing::Test {
protected:
    void write_gio(const std::string& script) const {
        tools_.write("gio", "#!/bin/sh\n" + script);
        // Without the right to execute it, the search would pass over the script and go on to the
        // next gio.
        permissions(tools_.native() / "gio", std::filesystem::perms::owner_all);
    }

    const scratch_folder tools_;
    const environment path_{{"PATH"}, {{"PATH", tools_.native().string() + ":" + std::getenv("PATH")}}};
};

TEST_F(folder_icons, are_read_from_the_attributes) {
    const struct {
        const char *output, *icon;
    } cases[] = {
        {"uri: file:///a\nattributes:\n", ""},
        {"uri: file:///a\nattributes:\n  metadata::custom-icon: file:///b%20c.png\n", "file:///b%20c.png"},
        {"uri: file:///a\nattributes:\n  metadata::custom-icon-name: folder-music\n", "folder-music"},
    };
    for (const auto& each : cases) {
        write_gio(std::string("cat <<'END'\n") + each.output + "END\n");
        EXPECT_EQ(folder_icon(tools_.path()), each.icon);
    }
    write_gio("exit 1\n");
    EXPECT_EQ(folder_icon(tools_.path()), std::nullopt);
}

TEST_F(folder_icons, do_not_wait_for_ever) {
    const fast_clock clock(100);
    // exec puts sleep in the shell's place, so there is one process to end and no child is left
    // behind.
    write_gio("exec sleep 1000\n");
    EXPECT_EQ(folder_icon(tools_.path()), std::nullopt);
    EXPECT_FALSE(set_folder_icon(tools_.path(), "file:///a.png"));
}

} // namespace
} // namespace platform
