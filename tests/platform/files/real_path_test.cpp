/*
 * Checks that paths written with backslashes are resolved against a case-sensitive disk: links are
 * followed, names take the case found on disk, and folders are compared by what they are rather
 * than by how they are spelled. Each test fills a scratch folder and runs a table of cases through
 * it. The second test also mounts a small volume, so its last part is skipped where mounting is
 * not allowed.
 */
#include "platform/files/real_path.h"

#include "support/scratch_folder.h"
#include "support/small_volume.h"

#include <gtest/gtest.h>

namespace platform {
namespace {

TEST(real_path, has_no_links_and_the_case_of_the_disk) {
    const scratch_folder folder;
    folder.write("Real/Deep/a");
    create_symlink(folder.native() / "Real", folder.native() / "link");
    create_symlink("nowhere", folder.native() / "dangling");
    // This link leads to itself. Like the dangling one, it is expected to stay in the path
    // unresolved.
    create_symlink("loop", folder.native() / "loop");
    // On disk this is one folder whose name contains a backslash. No path with backslashes as
    // separators can name it, so resolving the link to it gives nullopt.
    folder.write("back\\slash/a");
    create_symlink(folder.native() / "back\\slash", folder.native() / "unnamed");
    const struct {
        const char *path, *real;
    } cases[] = {
        {"link\\deep", "Real\\Deep"},       {"LINK\\New\\newer", "Real\\New\\newer"},
        {"dangling\\a", "dangling\\a"},     {"loop\\a", "loop\\a"},
        {"Real\\Deep\\a", "Real\\Deep\\a"},
    };
    for (const auto& [path, real] : cases)
        EXPECT_EQ(resolve_links(folder.path(path)), folder.path(real)) << path;
    EXPECT_EQ(resolve_links(folder.path("unnamed\\a")), std::nullopt);
    EXPECT_EQ(resolve_links("C:\\"), "C:\\");
    EXPECT_EQ(resolve_links("Z:\\no\\such"), "Z:\\no\\such");
}

TEST(real_path, tells_what_lies_in_a_folder) {
    const scratch_folder folder;
    folder.write("a/b/c");
    folder.write("ab/c");
    // "ab" and "AB" are two folders here, so a name that matches exactly has to win over one that
    // matches only when case is ignored.
    folder.write("AB/c");
    create_symlink("a/b", folder.native() / "link");
    const struct {
        const char *path, *outer;
        bool is_within;
    } cases[] = {
        {"a", "a", true},         {"a\\b\\c", "a", true},
        {"link\\new", "a", true}, {"a\\b\\new", "LINK", true},
        {"new\\er", "NEW", true}, {"ab", "a", false},
        {"a", "a\\b", false},     {"link", "ab", false},
        {"AB\\new", "AB", true},  {"AB\\new", "ab", false}, // another folder
    };
    for (const auto& [path, outer, expected] : cases)
        EXPECT_EQ(is_within(folder.path(path), folder.path(outer)), expected) << path << " in " << outer;
    EXPECT_TRUE(is_within("C:\\", "Z:\\"));
    EXPECT_FALSE(is_within("Z:\\", "C:\\"));

    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "cannot mount";
    create_directories(volume.native() / "home/data");
    const std::filesystem::path second = folder.native() / "second";
    create_directory(second);
    // A bind mount shows the same folders under a second path without a link to follow, so
    // comparing resolved paths as text would not find that one lies in the other.
    ASSERT_EQ(mount(volume.native().c_str(), second.c_str(), "", MS_BIND, nullptr), 0);
    EXPECT_TRUE(is_within(volume.path("home\\data"), folder.path("second\\home")));
    EXPECT_FALSE(is_within(volume.path("home"), folder.path("second\\home\\data")));
    umount(second.c_str());
}

} // namespace
} // namespace platform
