#include "plugin_support/files/folders.h"

#include "plugin_support/files/files.h"
#include "plugin_support/files/paths.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

namespace plugin_support {
namespace {

namespace fs = std::filesystem;

TEST(paths, report_where_code_is_installed) {
    const std::string program = get_exe_path();
    EXPECT_THAT(program, testing::EndsWith("\\plugin_support_tests"));
    EXPECT_EQ(get_exe_dir() + "plugin_support_tests", program);
    EXPECT_EQ(get_module_dir() + get_module_file_name(), program)
        << "a static library is part of the program";
    EXPECT_EQ(get_parent_path("C:\\a\\b"), "C:\\a");
    EXPECT_EQ(get_parent_path_w(u"a"), u"a");
}

TEST(folders, of_data_are_made_for_their_user_alone) {
    const fs::path home = std::getenv("NORVEK_TEST_HOME");                      // never a real user's
    for (const char* data : {".config", ".local"}) fs::remove_all(home / data); // of an earlier run
    EXPECT_EQ(get_app_data_dir(false, false), "C:\\.config\\Norvek Network\\Norvek\\");
    EXPECT_FALSE(fs::exists(home / ".config/Norvek Network"));

    const struct {
        std::string path;
        fs::path native;
    } cases[] = {
        {get_app_data_dir(true, false), home / ".config/Norvek Network/Norvek"},
        {get_app_data_dir(true, true), home / ".local/share/norvek/Norvek Network/Norvek"},
        {get_profile_dir(true), home / ".local/share/norvek/Profile"},
    };
    for (const auto& c : cases) {
        EXPECT_TRUE(is_directory(c.path)) << c.path;
        EXPECT_EQ(fs::status(c.native).permissions(), fs::perms::owner_all) << c.native;
    }
    EXPECT_EQ(fs::status(home / ".config/Norvek Network").permissions(), fs::perms::owner_all);
}

TEST(folders, are_created_with_their_parents) {
    const scratch_folder folder;
    folder.write("file");
    const struct {
        const char* path;
        bool grant;
        bool made;
    } cases[] = {
        {"a\\b\\c", false, true},    {"a\\b\\c\\", false, true}, {"open\\b\\", true, true},
        {"open\\c\\d", true, false}, {"file\\a", false, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(create_directories(folder.path(c.path), c.grant), c.made) << c.path;
        EXPECT_EQ(is_directory(folder.path(c.path)), c.made) << c.path;
    }
    EXPECT_EQ(fs::status(folder.native() / "open/b").permissions(), fs::perms::all);
    EXPECT_NE(fs::status(folder.native() / "open").permissions(), fs::perms::all);
    EXPECT_EQ(grant_users_full_access_w(u"C:\\missing"), 0);
}

TEST(folders, are_deleted_without_following_links) {
    const scratch_folder folder;
    folder.write("kept/file");
    folder.write("tree/a/b");
    folder.write("tree/c");
    fs::create_directory_symlink(folder.native() / "kept", folder.native() / "tree/link");
    fs::create_directory_symlink(folder.native() / "kept", folder.native() / "link");

    EXPECT_TRUE(delete_directory_contents(folder.path("tree")));
    EXPECT_TRUE(fs::is_empty(folder.native() / "tree"));
    EXPECT_TRUE(remove_directory_tree(folder.path("tree")));
    EXPECT_TRUE(remove_directory_tree(folder.path("link")));
    EXPECT_FALSE(fs::exists(folder.native() / "link"));
    EXPECT_TRUE(fs::exists(folder.native() / "kept/file"));

    EXPECT_TRUE(delete_directory_contents(folder.path("missing")));
    EXPECT_FALSE(remove_directory_tree(folder.path("missing")));
    EXPECT_FALSE(remove_directory_tree(folder.path("kept\\file")));
    folder.write("kept/in\\expressible");
    EXPECT_FALSE(delete_directory_contents(folder.path("kept")));
    EXPECT_FALSE(remove_directory_tree(folder.path("kept")));
}

} // namespace
} // namespace plugin_support
