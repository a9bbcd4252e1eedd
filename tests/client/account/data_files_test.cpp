#include "client/account/data_files.h"

#include "client/stand_in_engine.h"
#include "platform/com/bstr.h"
#include "platform/files/directory.h"
#include "platform/files/file_info.h"
#include "platform/files/whole_file.h"
#include "platform/settings/profile.h"
#include "platform/text/text.h"
#include "plugin_support/com/string_setter.h"

#include <gmock/gmock.h>

namespace client {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::string profile_path() {
    return GetDataFolder(false) + "\\bin\\user.db";
}

class user_profile_test : public testing::Test {
protected:
    ~user_profile_test() override { platform::delete_tree(GetDataFolder(false) + "\\bin"); }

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

class account_engine : public stand_in_engine {
public:
    std::string opened, stored_account, stored_folder;
    HRESULT answer = S_OK;

    HRESULT OpenAccountData(const char16_t* base, const char16_t* name) override {
        opened = platform::to_utf8(base) + "|" + platform::to_utf8(name);
        return answer;
    }
    HRESULT GetAccount(IStringSetter* name, IStringSetter* digest) override {
        plugin_support::return_string(stored_account, name);
        plugin_support::return_string("digest", digest);
        return answer;
    }
    HRESULT GetSyncFolder(char16_t** folder) override {
        *folder = platform::make_bstr(platform::to_utf16(stored_folder));
        return answer;
    }
};

// The last one would reach another account's folder, because the engine takes names up to a NUL.
const std::string outside_names[] = {"", ".", "..", "..\\x", "../x", "a\\b", std::string("a\0b", 3)};

TEST(account_data, opens_in_a_folder_of_the_account_s_name) {
    const auto engine = platform::make_object<account_engine>();
    EXPECT_TRUE(OpenAccountStore(engine.get(), "a@b.c"));
    EXPECT_EQ(engine->opened, GetDataFolder(false) + "\\account|a@b.c");
    engine->answer = S_FALSE;
    EXPECT_FALSE(OpenAccountStore(engine.get(), "a@b.c"));
    EXPECT_FALSE(OpenAccountStore(nullptr, "a@b.c"));

    engine->opened.clear();
    engine->answer = S_OK;
    for (const std::string& name : outside_names) EXPECT_FALSE(OpenAccountStore(engine.get(), name)) << name;
    EXPECT_EQ(engine->opened, "");
}

TEST(account_data, has_a_sync_folder_only_with_databases) {
    const std::string root = GetDataFolder(false) + "\\account", folder = root + "\\a@b.c";
    const auto engine = platform::make_object<account_engine>();
    engine->stored_account = "a@b.c";
    engine->stored_folder = "C:\\Norvek";
    ASSERT_TRUE(platform::create_directory_tree(folder));
    EXPECT_FALSE(AccountHasSyncFolder(engine.get(), "a@b.c"));

    for (const std::string& place : {folder, root, GetDataFolder(false)})
        ASSERT_TRUE(platform::write_whole_file(place + "\\pref.db", ""));
    EXPECT_TRUE(AccountHasSyncFolder(engine.get(), "a@b.c"));
    for (const std::string& name : outside_names)
        EXPECT_FALSE(AccountHasSyncFolder(engine.get(), name)) << name;
    EXPECT_EQ(GetStoredAccountName(engine.get()), "a@b.c");
    engine->stored_folder = "";
    EXPECT_FALSE(AccountHasSyncFolder(engine.get(), "a@b.c"));
    engine->stored_folder = "C:\\Norvek";
    engine->answer = S_FALSE;
    EXPECT_FALSE(AccountHasSyncFolder(engine.get(), "a@b.c"));
    EXPECT_EQ(GetStoredAccountName(engine.get()), "");
    EXPECT_EQ(GetStoredAccountName(nullptr), "");
    platform::delete_tree(root);
    platform::delete_whole_file(GetDataFolder(false) + "\\pref.db");
}

TEST(account_data, files_are_deleted_only_in_the_account_s_folder) {
    const std::string root = GetDataFolder(false) + "\\account";
    ASSERT_TRUE(platform::create_directory_tree(root + "\\a@b.c"));
    ASSERT_TRUE(platform::write_whole_file(root + "\\info.dat", ""));
    EXPECT_FALSE(DeleteAccountInfoFile("a@b.c"));
    ASSERT_TRUE(platform::write_whole_file(root + "\\a@b.c\\info.dat", ""));
    EXPECT_TRUE(DeleteAccountInfoFile("a@b.c"));
    EXPECT_FALSE(platform::get_file_info(root + "\\a@b.c\\info.dat"));
    for (const std::string& name : outside_names) EXPECT_FALSE(DeleteAccountInfoFile(name)) << name;
    EXPECT_TRUE(platform::get_file_info(root + "\\info.dat"));
    platform::delete_tree(root);

    ASSERT_TRUE(platform::create_directory_tree(GetDataFolder(true)));
    ASSERT_TRUE(platform::write_whole_file(GetDataFolder(true) + "\\norvek.dat", ""));
    EXPECT_TRUE(DeleteCommonDataFile());
    EXPECT_FALSE(DeleteCommonDataFile());
}

} // namespace
} // namespace client
