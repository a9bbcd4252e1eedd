#include "platform/process/module.h"
#include "platform/process/start_program.h"
#include "platform/settings/registry.h"
#include "support/environment.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

namespace {

namespace fs = std::filesystem;

TEST(registration, places_what_nautilus_needs_and_removes_it) {
    const scratch_folder home;
    const environment settings({"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME"}, {{"HOME", home.native()}});
    const fs::path data = home.native() / ".local/share";
    const fs::path theme = data / "icons/hicolor", link = data / "norvek/nautilus-extension.so";
    home.write(".local/share/icons/hicolor/16x16/emblems/users-own.png");
    const auto run = [](const std::string& command) {
        platform::run_program(platform::library_path("norvek_shell"), std::vector{command}, 60'000);
    };

    for (int i = 0; i < 2; ++i) { // also over what is there
        run("register");
        EXPECT_TRUE(fs::exists(fs::read_symlink(link)));
        for (const char* const name : {"synced", "syncing", "errors"})
            for (const char* const size : {"16x16", "64x64"})
                EXPECT_TRUE(fs::exists(theme / size / "emblems" / ("norvek-" + std::string(name) + ".png")))
                    << name;
    }
    run("unregister");
    EXPECT_FALSE(fs::exists(fs::symlink_status(link)));
    EXPECT_THAT(names_on_disk(theme), testing::ElementsAre("16x16"));
    EXPECT_THAT(names_on_disk(theme / "16x16/emblems"), testing::ElementsAre("users-own.png"));
}

} // namespace
