/*
 * Lists, creates, deletes and copies folders and asks for facts about files and volumes. Paths go
 * in with backslashes and in any case, while std::filesystem prepares and inspects the same files
 * under their native names. The tests care most about what happens at the edges: names that cannot
 * be expressed, links, mounted volumes and operations that fail halfway. Those that need a mount
 * are skipped where it is not allowed.
 */
#include "platform/files/directory.h"

#include "platform/error.h"
#include "platform/files/volume.h"
#include "support/enforced_permissions.h"
#include "support/scratch_folder.h"
#include "support/small_volume.h"

#include <fcntl.h>
#include <future>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <thread>

namespace {

using namespace platform;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;
namespace fs = std::filesystem;

// Keeps the order of the listing. A folder that cannot be listed gives no names at all, not even
// the two dots.
std::vector<std::string> names_in(const std::string& folder, std::string_view pattern = "*") {
    std::vector<std::string> names;
    if (const auto listing = list_directory(folder, pattern))
        for (const auto& entry : *listing) names.emplace_back(entry.name);
    return names;
}

TEST(directory, lists_what_can_be_named_in_a_fixed_order) {
    const scratch_folder scratch;
    scratch.write("whole/a");
    EXPECT_TRUE(list_directory(scratch.path("whole"))->complete());
    // A backslash would read as a separator, \xFF is not valid UTF-8, and A differs from a in case
    // only. Each one is removed again, so that it alone makes the listing incomplete.
    for (const char* names : {"back\\slash", "bad\xFF", "A"}) {
        scratch.write("whole/" + std::string(names));
        EXPECT_FALSE(list_directory(scratch.path("whole"))->complete()) << names;
        fs::remove(scratch.native() / "whole" / names);
    }
    fs::remove_all(scratch.native() / "whole");

    for (const char* name : {"b", "a10", "C", "A", "a", "a1", ".hidden", "back\\slash", "bad\xFF", "\u00E4"})
        scratch.write(name);
    // A stands for both A and a. The order ignores case, a1 comes before a10 as its beginning, and
    // the letter outside ASCII comes last.
    EXPECT_THAT(names_in(scratch.path()),
                ElementsAre(".", "..", ".hidden", "A", "a1", "a10", "b", "C", "\u00E4"));
}

TEST(directory, matches_patterns_in_any_case) {
    const scratch_folder scratch;
    for (const char* name : {"a.txt", "B.TXT", "ab.text", "noext", "\u00E4.txt", "x*.c"}) scratch.write(name);
    // This pattern also matches names without a dot: the six files and the two dot entries make 8.
    EXPECT_EQ(names_in(scratch.path(), "*.*").size(), 8);
    EXPECT_THAT(names_in(scratch.path(), "*.txt"), ElementsAre("a.txt", "B.TXT", "\u00E4.txt"));
    EXPECT_THAT(names_in(scratch.path(), "?.TXT"), ElementsAre("a.txt", "B.TXT", "\u00E4.txt"));
    EXPECT_THAT(names_in(scratch.path(), "*b*t"), ElementsAre("ab.text", "B.TXT"));
    EXPECT_THAT(names_in(scratch.path(), "NOEXT"), ElementsAre("noext"));
    // A pattern without a match is a failure, with a different error from that for a missing
    // folder.
    EXPECT_FALSE(list_directory(scratch.path(), "*.doc"));
    EXPECT_EQ(last_error(), file_not_found);
    EXPECT_FALSE(list_directory(scratch.path("missing")));
    EXPECT_EQ(last_error(), path_not_found);
}

TEST(directory, reports_size_times_and_type_with_each_name) {
    const scratch_folder scratch;
    scratch.write("file", "12345");
    scratch.write("folder/inside");
    fs::create_directory_symlink("folder", scratch.native() / "to folder");
    fs::create_symlink("file", scratch.native() / "to file");
    fs::create_symlink("nowhere", scratch.native() / "to nothing");
    // The first time is that of the last access, the second that of the last change.
    const timespec times[2] = {{0, 0}, {1'000'000'000, 123'456'700}};
    ASSERT_EQ(utimensat(AT_FDCWD, (scratch.native() / "file").c_str(), times, 0), 0);

    const auto listing = list_directory(scratch.path());
    // The dot entries take places 0 and 1, followed by file, folder, to file, to folder and to
    // nothing.
    ASSERT_EQ(listing->size(), 7);
    const auto info = [&](std::size_t i) { return (*listing)[i].info; };
    EXPECT_EQ(info(2).attributes, attribute_normal);
    EXPECT_EQ(info(2).size, 5);
    // Times count units of 100 nanoseconds from the year 1601, in which 1970 is
    // 116'444'736'000'000'000. A billion seconds add 10'000'000'000'000'000 and the 123'456'700
    // nanoseconds add 1'234'567.
    EXPECT_EQ(info(2).written, 126'444'736'001'234'567);
    EXPECT_EQ(info(2).accessed, 116'444'736'000'000'000);
    EXPECT_EQ(info(3).attributes, attribute_directory);
    EXPECT_EQ(info(4).attributes, attribute_link);
    // This is the size of the target's content. The link's own text, file, has just 4 characters.
    EXPECT_EQ(info(4).size, 5);
    EXPECT_EQ(info(5).attributes, attribute_directory | attribute_link);
    // A link to nothing is still listed, but nothing is known of its target, so it does not count
    // as a folder.
    EXPECT_EQ(info(6).attributes, attribute_link);
    EXPECT_EQ(get_file_info(scratch.path("TO FILE"))->written, info(2).written);
}

TEST(directory, tells_what_is_no_plain_file_or_folder) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    for (const char* name : {"bound", "plain"}) fs::create_directory(volume.native() / name);
    for (const char* name : {"bound file", "file"}) std::ofstream(volume.native() / name);
    const auto bind = [&](const char* from, const char* to) {
        return mount((volume.native() / from).c_str(), (volume.native() / to).c_str(), "", MS_BIND, "") == 0;
    };
    // Both sides of these mounts are on the same volume, so comparing device numbers would not
    // reveal them.
    ASSERT_TRUE(bind("plain", "bound") && bind("file", "bound file"));
    ASSERT_EQ(mkfifo((volume.native() / "pipe").c_str(), 0600), 0);
    fs::create_symlink("pipe", volume.native() / "to pipe");

    std::vector<std::string> special, mounted;
    const auto listing = list_directory(volume.path(""));
    for (const auto& [name, info, has_info] : *listing) {
        // The volume's own folder is a mount point too and would appear among the results.
        if (name == "." || name == "..") continue;
        if (info.is_special) special.emplace_back(name);
        if (info.is_mount_point) mounted.emplace_back(name);
        // A query for a single name must agree with the listing on both answers.
        const auto same = get_file_info(volume.path(std::string(name)));
        EXPECT_EQ(same->is_special, info.is_special) << name;
        EXPECT_EQ(same->is_mount_point, info.is_mount_point) << name;
    }
    EXPECT_THAT(special, ElementsAre("pipe", "to pipe"));
    EXPECT_THAT(mounted, ElementsAre("bound", "bound file"));
    EXPECT_TRUE(get_file_info(volume.path(""))->is_mount_point);
}

TEST(directory, has_a_birth_time_only_where_the_file_system_keeps_one) {
    const small_volume keeps("ext4"), lacks("ramfs");
    if (!keeps || !lacks) GTEST_SKIP() << "mounting is not allowed here";
    for (const auto* volume : {&keeps, &lacks}) {
        fs::create_directory(volume->native() / "folder");
        const auto info = get_file_info(volume->path("folder"));
        EXPECT_EQ(info->has_birth_time, volume == &keeps);
        // A creation time is reported in either case, so callers need has_birth_time to know
        // whether it is a real one.
        EXPECT_NE(info->created, 0);
    }
}

TEST(directory, is_made_once) {
    const scratch_folder scratch;
    EXPECT_TRUE(create_directory(scratch.path("One")));
    EXPECT_FALSE(create_directory(scratch.path("one")));
    EXPECT_EQ(last_error(), already_exists);
    EXPECT_FALSE(create_directory(scratch.path("two\\three")));
    EXPECT_EQ(last_error(), path_not_found);

    // The existing folder One is found in another case and keeps its spelling, and a separator at
    // the end does no harm.
    EXPECT_TRUE(create_directory_tree(scratch.path("ONE\\two\\three\\")));
    EXPECT_TRUE(create_directory_tree(scratch.path("One\\Two\\Three")));
    EXPECT_TRUE(fs::is_directory(scratch.native() / "One/two/three"));
    scratch.write("file");
    // An existing folder is fine, but a file in its place is not, whether at the end of the path
    // or in the middle.
    EXPECT_FALSE(create_directory_tree(scratch.path("file")));
    EXPECT_FALSE(create_directory_tree(scratch.path("file\\a\\b")));

    EXPECT_FALSE(remove_directory(scratch.path("One")));
    EXPECT_EQ(last_error(), directory_not_empty);
    EXPECT_TRUE(remove_directory(scratch.path("one\\two\\three")));
    EXPECT_FALSE(remove_directory(scratch.path("one\\two\\three")));
    EXPECT_EQ(last_error(), file_not_found);
}

TEST(directory, is_deleted_without_following_links) {
    const scratch_folder scratch;
    scratch.write("kept/file");
    scratch.write("tree/a/b/file");
    // Following this link would delete the file that must be kept. The next one points back to the
    // tree itself, so following it would not end.
    fs::create_directory_symlink(scratch.native() / "kept", scratch.native() / "tree/a/link");
    fs::create_directory_symlink("..", scratch.native() / "tree/a/loop");
    fs::create_symlink("nowhere", scratch.native() / "tree/dead");
    fs::create_directory_symlink("kept", scratch.native() / "link");
    EXPECT_TRUE(delete_tree(scratch.path("tree")));
    // Here the path itself is a link: the link goes and its target stays.
    EXPECT_TRUE(delete_tree(scratch.path("link")));
    EXPECT_THAT(names_in(scratch.path()), ElementsAre(".", "..", "kept"));
    EXPECT_TRUE(fs::exists(scratch.native() / "kept/file"));
    EXPECT_FALSE(delete_tree(scratch.path("tree")));
    EXPECT_EQ(last_error(), file_not_found);
    EXPECT_FALSE(delete_tree("C:\\"));
    EXPECT_EQ(last_error(), access_denied);
}

TEST(directory, keeps_what_listings_leave_out_when_it_is_deleted) {
    // The last of these differs only in case from NAME, which is listed. Once NAME is deleted, a
    // search in any case could find this file instead, and it must not be taken for the listed
    // one.
    for (const std::string unlisted : {"back\\slash", "bad\xFF", "name"}) {
        const scratch_folder scratch;
        for (const char* seen : {"tree/a/file", "tree/in/NAME", "tree/z/file"}) scratch.write(seen);
        scratch.write("tree/in/" + unlisted);
        EXPECT_FALSE(delete_tree(scratch.path("tree")));
        EXPECT_EQ(last_error(), directory_not_empty);
        std::vector<std::string> left;
        for (const auto& entry : fs::recursive_directory_iterator(scratch.native()))
            left.push_back(entry.path().filename());
        // Deletion goes on past what it cannot name: a and z are gone although the call fails.
        // What is left is the unlisted file and the folders that lead to it.
        EXPECT_THAT(left, ElementsAre("tree", "in", unlisted));
    }
}

TEST(directory, is_deleted_without_what_is_mounted_in_it) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    std::ofstream(volume.native() / "kept");
    // This is the folder around the volume, so deleting it would reach the mounted files.
    EXPECT_FALSE(delete_tree(volume.path("..")));
    EXPECT_TRUE(fs::exists(volume.native() / "kept"));
    EXPECT_EQ(get_volume_info(volume.path("kept"))->total_space, small_volume::size);
    EXPECT_EQ(get_volume_info(volume.path("kept"))->file_system, "tmpfs");
}

// Copies `a` to `b`. Returns whether that succeeded, and the contents of `b`.
std::pair<bool, std::vector<std::string>> copy_a_to_b(const scratch_folder& scratch) {
    const bool copied = copy_tree(scratch.path("a"), scratch.path("b"));
    return {copied, names_in(scratch.path("b"))};
}

TEST(directory, is_copied_with_its_links) {
    const scratch_folder scratch;
    scratch.write("outside/kept");
    scratch.write("a/file", "12345");
    scratch.write("a/folder/inside");
    fs::create_directory_symlink("../outside", scratch.native() / "a/link");
    fs::permissions(scratch.native() / "a/folder", fs::perms::owner_all);
    // Sets a time far from the present, so that a copy which does not keep it would be noticed.
    fs::last_write_time(scratch.native() / "a/file", fs::file_time_type{});

    EXPECT_THAT(copy_a_to_b(scratch), Pair(true, ElementsAre(".", "..", "file", "folder", "link")));
    // The link's text is copied as it is, relative, and not replaced by the folder it leads to.
    EXPECT_EQ(fs::read_symlink(scratch.native() / "b/link"), "../outside");
    EXPECT_EQ(fs::status(scratch.native() / "b/folder").permissions(), fs::perms::owner_all);
    EXPECT_EQ(fs::last_write_time(scratch.native() / "b/file"), fs::file_time_type{});
    EXPECT_TRUE(fs::exists(scratch.native() / "b/folder/inside"));

    EXPECT_FALSE(copy_tree(scratch.path("a"), scratch.path("b")));
    EXPECT_EQ(last_error(), already_exists);
    // A copy within its own source would find itself again and again. It is refused before
    // anything is created, as the listing below shows.
    for (const char* within : {"a\\copy", "a\\folder\\copy"}) {
        EXPECT_FALSE(copy_tree(scratch.path("a"), scratch.path(within)));
        EXPECT_EQ(last_error(), invalid_parameter);
    }
    EXPECT_THAT(names_in(scratch.path("a\\folder")), ElementsAre(".", "..", "inside"));
}

// A concurrent reader, or one after a crash, must not mistake a partial copy for a complete one.
TEST(directory, has_no_name_until_its_copy_is_whole) {
    const scratch_folder scratch;
    // With so many files, the loop below has a chance to look while the copy is still under way.
    for (int i = 0; i < 500; ++i) scratch.write("a/" + std::to_string(i));
    const auto copying = std::async(std::launch::async, copy_tree, scratch.path("a"), scratch.path("b"));
    // Also ends when the copy has finished without creating b, so that a failure does not make the
    // test hang.
    while (!fs::exists(scratch.native() / "b") &&
           copying.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
        std::this_thread::yield();
    // Counts at once, before waiting for the copy: as soon as the name exists, everything must be
    // in it.
    EXPECT_EQ(names_on_disk(scratch.native() / "b").size(), 500);
    copying.wait();
    // No temporary folder may remain beside the two.
    EXPECT_THAT(names_on_disk(scratch.native()), UnorderedElementsAre("a", "b"));
}

TEST(directory, is_copied_whole_or_not_at_all) {
    const struct {
        const char* what;
        std::function<void(const fs::path&)> make;
        std::uint32_t reason;
    } cases[] = {
        {"a name that listings leave out", [](const fs::path& in) { std::ofstream(in / "x\\y"); },
         invalid_name},
        {"a pipe", [](const fs::path& in) { mkfifo((in / "pipe").c_str(), 0600); }, not_supported},
        {"a file without rights",
         [](const fs::path& in) {
             std::ofstream(in / "closed");
             fs::permissions(in / "closed", fs::perms::none);
         },
         access_denied},
    };
    // Root could read the file without rights, and the last case would then not fail.
    const enforced_permissions rights;
    for (const auto& each : cases) {
        const scratch_folder scratch;
        scratch.write("a/a");
        scratch.write("a/folder/z");
        // The obstacle lies in a subfolder beside files that can be copied, so a copy could be
        // partly done when it meets it.
        each.make(scratch.native() / "a/folder");
        EXPECT_THAT(copy_a_to_b(scratch), Pair(false, IsEmpty())) << each.what;
        EXPECT_FALSE(fs::exists(scratch.native() / "b")) << each.what;
        // Copies again because the helper above lists b afterwards, and that fails for a missing
        // folder and sets an error of its own.
        EXPECT_FALSE(copy_tree(scratch.path("a"), scratch.path("b")));
        EXPECT_EQ(last_error(), each.reason) << each.what;
    }
}

TEST(volume, is_found_for_existing_and_missing_paths) {
    const scratch_folder scratch;
    // The path need not exist: the volume is that of the folder where it would be created.
    const auto volume = get_volume_info(scratch.path("not yet there"));
    ASSERT_TRUE(volume);
    EXPECT_FALSE(volume->file_system.empty());
    EXPECT_GT(volume->total_space, 0);
    EXPECT_LE(volume->free_space, volume->total_space);
    EXPECT_FALSE(volume->is_shared);
    // Drive Z: leads to the root of the native file system, so this path is /proc/self.
    EXPECT_EQ(get_volume_info("Z:\\proc\\self")->file_system, "proc");
}

} // namespace
