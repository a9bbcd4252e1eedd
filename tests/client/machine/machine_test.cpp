/*
 * Checks how the name of the first instance is made from the network adapters, and which folders
 * may be chosen for syncing. The folder checks go from the form of a path, through Linux paths as
 * users type them, to what really lies on the disk; prepare_sync_folder joins them and returns one
 * fault. In these paths C: is the home folder and Z: the root of the file system. The tests work
 * on real folders and links, because letter case and links change the answers.
 */
#include "client/account/data_files.h"
#include "client/machine/folder_checks.h"
#include "client/machine/machine_id.h"
#include "platform/files/directory.h"
#include "platform/files/path.h"
#include "support/enforced_permissions.h"
#include "support/environment.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

namespace client {
namespace {

TEST(machine_id, names_the_first_instance) {
    platform::network_adapter dial_up, card;
    dial_up.description = "PPP adapter";
    // With equal addresses only the description tells the two apart. Next to the card the address
    // makes the name; the PPP adapter alone does not count, and the fixed name is used.
    dial_up.address = card.address = {0x00, 0x1A, 0x2B, 0x3C, 0x4D, 0x5E};
    EXPECT_EQ(BuildMutexName(GetMachineId({dial_up, card})), "QuickmereMutex{001A2B3C4D5E}");
    EXPECT_EQ(BuildMutexName(GetMachineId({dial_up})),
              "QuickmereMutex{F2144F49-1DC8-46c2-ABA5-2B860D22449B}");
}

TEST(folder_checks, accept_what_other_systems_could_have_too) {
    // The two answers are independent. "C:\\" is valid but is the root itself, and so is
    // "C:\\a\\.." once resolved, while "C:\\con\\x" lies below the root but has a name reserved on
    // Windows. Reserved names count in either case, but only whole: "console" and "com10" are
    // accepted.
    const struct {
        const char* path;
        bool valid, below_root;
    } cases[] = {
        {"C:\\Norvek", true, true},   {"C:\\console\\com\\com10\\文件", true, true},
        {"Z:\\mnt\\x\\", true, true}, {"C:\\", true, false},
        {"c:/", true, false},         {"C:\\a\\..", true, false},
        {"D:\\Norvek", false, false}, // no such drive
        {"Norvek", false, false},     {"", false, false},
        {"C:\\con\\x", false, true},  {"C:\\x\\Lpt9", false, true},
        {"C:\\a:b", false, true},     {"C:\\a|b", false, true},
        {"C:\\why?", false, true},
    };
    for (const auto& [path, valid, below_root] : cases) {
        EXPECT_EQ(IsValidFolderPath(path), valid) << path;
        EXPECT_EQ(IsFolderBelowDriveRoot(path), below_root) << path;
    }
}

TEST(folder_checks, take_linux_paths_and_follow_their_links) {
    const scratch_folder folder;
    folder.write("a/b");
    create_directory_symlink(folder.native() / "a", folder.native() / "link");
    const std::string home = std::getenv("HOME"), name = folder.native().filename();
    EXPECT_EQ(from_typed_path(home + "/New folder/"), "C:\\New folder");
    // The link is replaced by its target although "new" does not exist yet: link/new becomes
    // a\new. The scratch folder lies directly in the home, so "~/" and its name lead to it.
    EXPECT_EQ(from_typed_path("~/" + name + "/link/new"), folder.path("a\\new"));
    EXPECT_EQ(from_typed_path("/mnt/文件"), "Z:\\mnt\\文件");
    // Only a path from the root or from the user's own home is taken. Relative paths, another
    // user's home, a leading space and backslashes are turned down, and so is "~" alone.
    for (const char* const typed :
         {"", "~", "Norvek", "C:\\Norvek", "./a", "~ann/a", "/a\\b", "~/a\\b", " /a"})
        EXPECT_EQ(from_typed_path(typed), std::nullopt) << typed;
}

TEST(folder_checks, keep_out_the_home_and_norveks_own_data) {
    const scratch_folder folder;
    const environment xdg({"XDG_CONFIG_HOME", "XDG_DATA_HOME"},
                          {{"XDG_DATA_HOME", folder.native() / "data"}});
    // A relative target counts from the folder of the link, so this leads to .config in the home.
    create_directory_symlink("../.config", folder.native() / "link");
    const std::string data = GetDataFolder(/*common=*/false);
    platform::create_directory_tree(data);
    const std::string temporary = platform::from_native_path(folder.native().parent_path().native()).value();
    // A folder is refused if it is the data, lies inside it or contains it, as the home and the
    // scratch folder do. Links and letter case do not hide this.
    for (const std::string& path :
         {std::string("C:\\"), std::string("Z:\\"), temporary, std::string("C:\\.config"),
          std::string("c:/.CONFIG/"), folder.path("link"), data, data + "\\account\\x", folder.path(),
          folder.path("data"), folder.path("data\\norvek\\Profile")})
        EXPECT_TRUE(HoldsOwnData(path)) << path;
    // Neighbours of the data are allowed, even inside .config.
    for (const std::string& path : {std::string("C:\\Norvek"), std::string("C:\\.config\\other"),
                                    folder.path("data\\other"), std::string("Z:\\mnt\\x")})
        EXPECT_FALSE(HoldsOwnData(path)) << path;
}

TEST(folder_checks, keep_out_the_program_and_its_checkout) {
    const scratch_folder folder;
    const std::filesystem::path program = read_symlink(std::filesystem::path("/proc/self/exe"));
    // The first step gives the program's folder, and the checkout is three levels above that.
    const std::filesystem::path checkout = program.parent_path().parent_path().parent_path().parent_path();
    create_directory_symlink(checkout, folder.native() / "norvek");
    const auto path_of = [](const std::string& native) { return platform::from_native_path(native).value(); };
    // "Norvek" finds the link "norvek" because case is ignored, and the paths ending in "new" are
    // refused although they do not exist yet.
    for (const std::string& path :
         {path_of(program.parent_path()), path_of(checkout), path_of(checkout / "docs"),
          path_of(checkout / "new"), path_of(checkout.parent_path()), folder.path("norvek"),
          folder.path("Norvek"), folder.path("Norvek\\src\\new")})
        EXPECT_TRUE(HoldsOwnData(path)) << path;
    // The first path begins with the same characters as the checkout but is another folder, so
    // whole names have to be compared. The scratch folder only contains a link to the checkout,
    // which does not make it a parent.
    for (const std::string& path :
         {path_of(checkout.native() + " files"), path_of("/usr/share"), folder.path()})
        EXPECT_FALSE(HoldsOwnData(path)) << path;
    // A folder spelled exactly so now exists, and it goes before the link that differs in case.
    create_directory(folder.native() / "Norvek"); // by the user, beside the checkout
    EXPECT_FALSE(HoldsOwnData(folder.path("Norvek")));
}

TEST(folder_checks, touch_no_file_of_the_users) {
    const scratch_folder folder;
    const std::vector<std::string> names{"tolvane.ini", "Tolvane1.ini"};
    for (const std::string& name : names) folder.write(name, "the user's");
    // Creating a file through this link would make "elsewhere", which the count at the end would
    // show.
    create_symlink("elsewhere", folder.native() / "tolvane2.ini");
    EXPECT_TRUE(IsFolderWritable(folder.path()));
    for (const std::string& name : names) EXPECT_EQ(content_on_disk(folder.native() / name), "the user's");
    // The same three names as before: the trial file is gone again.
    EXPECT_EQ(names_on_disk(folder.native()).size(), 3);
}

TEST(folder_checks, prepare_only_a_folder_that_can_be_synced) {
    using enum folder_fault;
    const scratch_folder folder;
    // The first three folders must not pass as empty: one has a plain file, one a hidden file, and
    // one a file with a backslash in its name, which Linux allows.
    for (const char* const name : {"full/a", "hidden/.a", "backslash/a\\b", "file"}) folder.write(name);
    for (const char* const name : {"empty", "no writing", "no listing"})
        create_directory(folder.native() / name);
    create_symlink("nowhere", folder.native() / "dangling");
    // 0500 lets the owner list and enter but not write; 0300 below lets them write and enter but
    // not list. Either is enough for cannot_write.
    permissions(folder.native() / "no writing", std::filesystem::perms(0500));
    permissions(folder.native() / "no listing", std::filesystem::perms(0300));
    // Permission bits do not hold back the superuser, so they have to be enforced for these cases
    // to fail.
    const enforced_permissions as_user;
    const struct {
        std::string path;
        folder_fault fault;
    } cases[] = {
        {folder.path("empty"), none},
        {folder.path("new\\我的 文件"), none},
        {folder.path("full"), not_empty},
        {folder.path("hidden"), not_empty},
        {folder.path("backslash"), not_empty},
        {folder.path("no writing"), cannot_write},
        {folder.path("no listing"), cannot_write},
        {folder.path("no writing\\new"), cannot_create},
        {folder.path("file"), cannot_create},
        {folder.path("file\\new"), cannot_create},
        {folder.path("dangling"), cannot_create},
        {folder.path("con"), invalid_path},
        {"C:\\", not_allowed},
        {GetDataFolder(/*common=*/true) + "\\new", not_allowed},
    };
    const std::size_t files_before = names_on_disk(folder.native()).size();
    for (const auto& [path, fault] : cases) EXPECT_EQ(prepare_sync_folder(path), fault) << path;
    EXPECT_TRUE(exists(folder.native() / "new/我的 文件"));
    // Only "new" is added at this level, with its subfolder inside. None of the refused paths
    // leaves a folder behind here.
    EXPECT_EQ(names_on_disk(folder.native()).size(), files_before + 1);
    EXPECT_FALSE(platform::get_file_info(GetDataFolder(/*common=*/true) + "\\new"));
    // The folder has to be listed when the scratch folder is cleared. "no writing" can stay as it
    // is: it is empty, and removing it needs rights on its parent only.
    permissions(folder.native() / "no listing", std::filesystem::perms::owner_all);
}

} // namespace
} // namespace client
