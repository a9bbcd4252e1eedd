#include "client/account/data_files.h"

#include "client/stand_in_engine.h"
#include "platform/com/bstr.h"
#include "platform/files/directory.h"
#include "platform/files/file_info.h"
#include "platform/files/whole_file.h"
#include "platform/text/text.h"
#include "plugin_support/com/string_setter.h"

#include <gmock/gmock.h>

namespace client {
namespace {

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
    HRESULT ForgetPassword() override { return answer; }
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

TEST(account_data, is_forgotten_only_if_the_engine_says_so) {
    const auto engine = platform::make_object<account_engine>();
    EXPECT_TRUE(ForgetLogin(engine.get()));
    engine->answer = S_FALSE;
    EXPECT_FALSE(ForgetLogin(engine.get()));
    EXPECT_FALSE(ForgetLogin(nullptr));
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
