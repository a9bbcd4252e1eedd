#include "shell/common/virtual_disk.h"

#include "platform/settings/registry.h"
#include "support/environment.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

namespace shell {
namespace {

using testing::HasSubstr;

platform::registry_key key(std::string_view path) {
    return {platform::registry_root::current_user, path};
}

TEST(virtual_disk, is_a_folder_in_the_side_bar) {
    const scratch_folder settings, folder;
    const environment xdg({"XDG_CONFIG_HOME"}, {{"XDG_CONFIG_HOME", settings.native()}});
    const auto bookmarks = [&] { return content_on_disk(settings.native() / "gtk-3.0/bookmarks"); };
    const std::string uri = "file://" + folder.native().string();
    const std::string users_own = uri + "\n" + uri + " Norvek\n";
    const auto places = key("Software\\Microsoft\\Windows\\CurrentVersion\\Policies\\Comdlg32\\PlacesBar");
    const std::string computer_entry = "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\MyComputer\\"
                                       "NameSpace\\{0A17B3CE-E591-426b-A3C1-E8D9F163F21E}";
    settings.write("gtk-3.0/bookmarks", users_own);
    EXPECT_FALSE(IsVirtualDiskRegistered());
    EXPECT_FALSE(UnregisterVirtualDisk()); // there is no places bar to change

    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(RegisterVirtualDisk("Norvek", folder.path()));
        EXPECT_TRUE(IsVirtualDiskRegistered());
        EXPECT_EQ(bookmarks(), users_own + uri + " Norvek\n");
    }
    EXPECT_EQ(key(computer_entry).read_text(""), "Norvek");
    EXPECT_EQ(places.read_number("place3"), 0x11);
    EXPECT_EQ(places.read_text("place4"),
              "::{20D04FE0-3AEA-1069-A2D8-08002B30309D}::{0A17B3CE-E591-426b-A3C1-E8D9F163F21E}");
    places.write_text("place4", *places.read_text("place4") + "\\more");

    // The user moves the sync folder.
    folder.write("moved/a");
    EXPECT_TRUE(RegisterVirtualDisk("Norvek", folder.path("moved")));
    EXPECT_EQ(bookmarks(), users_own + uri + "/moved Norvek\n");
    EXPECT_THAT(places.read_text("place4").value_or(""), HasSubstr("\\more"));

    EXPECT_TRUE(UnregisterVirtualDisk());
    EXPECT_FALSE(IsVirtualDiskRegistered());
    EXPECT_EQ(bookmarks(), users_own);
    EXPECT_FALSE(key(computer_entry).exists());
    EXPECT_EQ(places.read_number("place4"), 18);
}

} // namespace
} // namespace shell
