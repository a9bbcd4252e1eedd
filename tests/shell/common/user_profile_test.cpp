#include "shell/common/user_profile.h"

#include "platform/files/whole_file.h"
#include "platform/settings/profile.h"
#include "plugin_support/files/folders.h"

#include <gmock/gmock.h>

namespace shell {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::string profile_path() {
    return plugin_support::get_app_data_dir(/*create=*/false, /*common=*/false) + "bin\\user.db";
}

class user_profile_test : public testing::Test {
protected:
    ~user_profile_test() override { platform::delete_whole_file(profile_path()); }

    const user_profile profile_ = user_profile::InitUserProfile();
};

TEST_F(user_profile_test, remembers_who_is_logged_in) {
    EXPECT_EQ(profile_.GetUserAccount(), "");
    EXPECT_FALSE(profile_.IsUserFlagSet());

    const std::string folder = "C:\\" + std::string(100, 'x') + "\\" + std::string(200, 'y') + "\\文件";
    profile_.SetUserAccount("a@b.c");
    profile_.SetUserFlag("Y");
    profile_.SetUserSyncDir(folder);
    const user_profile next_start = user_profile::InitUserProfile();
    EXPECT_EQ(next_start.GetUserAccount(), "a@b.c");
    EXPECT_TRUE(next_start.IsUserFlagSet());
    EXPECT_EQ(next_start.GetUserSyncDir(), folder);
    EXPECT_THAT(platform::profile_section(profile_path(), "property"),
                ElementsAre("acc=a@b.c", "flag=Y", "syncdir=" + folder));

    next_start.SetUserAccount("");
    next_start.SetUserFlag("y");
    EXPECT_EQ(profile_.GetUserAccount(), "");
    EXPECT_FALSE(profile_.IsUserFlagSet()); // only "Y" counts
}

TEST_F(user_profile_test, has_the_space_of_a_logged_in_user) {
    profile_.write_space(1, 2);
    EXPECT_THAT(platform::profile_section(profile_path(), "property"), IsEmpty());

    constexpr std::uint64_t gib = 1 << 30;
    const struct {
        std::uint64_t used, total;
        const char *ust, *lst, *mst, *pe;
    } cases[] = {
        {3 * gib / 2, 12 * gib, "ust=1.50GB  12.5%", "lst=10.50GB  87.5%", "mst=12.00GB", "pe=12"},
        {0, 2 * gib, "ust=0B  0.1%", "lst=2.00GB  99.9%", "mst=2.00GB", "pe=0"},
        {3 * gib, 2 * gib, "ust=3.00GB  99.9%", "lst=0B  0.1%", "mst=2.00GB",
         "pe=99"}, // the quota has shrunk
    };
    profile_.SetUserFlag("Y");
    for (const auto& [used, total, ust, lst, mst, pe] : cases) {
        profile_.write_space(used, total);
        EXPECT_THAT(platform::profile_section(profile_path(), "property"),
                    ElementsAre("flag=Y", ust, lst, mst, pe));
    }
}

} // namespace
} // namespace shell
