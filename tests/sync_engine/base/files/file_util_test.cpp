/*
 * Runs file operations on real folders: looking up, creating, deleting, copying and moving, also
 * to a second volume, where a rename cannot work and the data has to be copied before the source
 * is deleted. Many tests compare listings from content_of, so a lost, added or changed entry shows
 * up as a difference. The common rule is that no data may vanish when an operation fails or is
 * refused. Tests that need a mounted volume are skipped where mounting is not allowed.
 */
#include "sync_engine/base/files/file_util.h"

#include "support/enforced_permissions.h"
#include "support/scratch_folder.h"
#include "support/small_volume.h"

#include <atomic>
#include <gmock/gmock.h>
#include <thread>

namespace halvesta::file_util {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;

file_path path(const std::string& text) {
    return file_path::from_utf8(text);
}

// Returns everything below a folder, by name, with each link's target and each file's content.
std::vector<std::string> content_of(const fs::path& root) {
    std::vector<std::string> content;
    // The iterator would throw on a missing folder, so that case gives the same empty list as an
    // empty folder.
    if (!fs::exists(root)) return content;
    // Links to folders are listed but not entered, which is the iterator's default. A link to ".."
    // would otherwise never end.
    for (const auto& entry : fs::recursive_directory_iterator(root)) {
        std::string shown = entry.path().lexically_relative(root);
        // Has to be asked first, because is_regular_file follows links and would show a link to a
        // file as the file itself.
        if (entry.is_symlink())
            shown += " -> " + fs::read_symlink(entry).string();
        else if (entry.is_regular_file())
            shown += ": " + content_on_disk(entry);
        content.push_back(shown);
    }
    // The order in which a folder is listed is unspecified, and the tests compare whole lists.
    std::ranges::sort(content);
    return content;
}

// What is missing here is deleted everywhere, so a path counts as missing only when that is certain.
TEST(file_util, reports_a_path_as_missing_only_when_that_is_certain) {
    const scratch_folder scratch;
    scratch.write("file");
    scratch.write("closed/file");
    // A link to itself cannot be resolved, so nobody can say whether "loop\file" exists.
    fs::create_symlink("loop", scratch.native() / "loop");
    fs::create_symlink("nowhere", scratch.native() / "dead link");
    fs::permissions(scratch.native() / "closed", fs::perms::none);
    const enforced_permissions rights;
    // All three are certain: the name is absent, its parent is absent, or the parent is a file and
    // cannot contain anything.
    for (const char* missing : {"nothing", "nothing\\file", "file\\file"})
        EXPECT_FALSE(path_exists(path(scratch.path(missing)))) << missing;
    // Names match in any case. Nothing can be looked up inside "closed", so even "closed\nothing"
    // counts as existing, and a dead link is itself an entry although its target is missing.
    for (const char* existing :
         {"file", "FILE", "closed", "closed\\file", "closed\\nothing", "loop\\file", "dead link"})
        EXPECT_TRUE(path_exists(path(scratch.path(existing)))) << existing;
    EXPECT_TRUE(directory_exists(path(scratch.path("closed"))));
    EXPECT_FALSE(directory_exists(path(scratch.path("file"))));
    // Without these rights an ordinary user could not delete the file inside when the folder is
    // cleaned up.
    fs::permissions(scratch.native() / "closed", fs::perms::owner_all);
}

TEST(file_util, reports_sizes_and_times) {
    const scratch_folder scratch;
    scratch.write("file", "12345");
    std::uint64_t size = 7;
    time_value written = 7, created = 7;
    // A failed call leaves the caller's value as it was.
    EXPECT_FALSE(get_file_size(path(scratch.path("missing")), size));
    EXPECT_EQ(size, 7);
    EXPECT_TRUE(get_file_size(path(scratch.path("file")), size));
    EXPECT_EQ(size, 5);
    EXPECT_TRUE(get_last_modified(path(scratch.path("file")), written));
    EXPECT_TRUE(get_creation_time(path(scratch.path("file")), created));
    EXPECT_LT(time_now() - written, 60 * microseconds_per_second);
    EXPECT_LE(created, written);
}

TEST(file_util, creates_folders_and_their_parents) {
    const scratch_folder scratch;
    scratch.write("file");
    EXPECT_TRUE(create_directory_tree(path(scratch.path("a\\b\\c"))));
    EXPECT_TRUE(create_directory_tree(path(scratch.path("a\\b\\c"))));
    EXPECT_TRUE(fs::is_directory(scratch.native() / "a/b/c"));
    // A file in the way is an error both as the last name and as a parent, whereas an existing
    // folder is a success.
    EXPECT_FALSE(create_directory_tree(path(scratch.path("file"))));
    EXPECT_FALSE(create_directory_tree(path(scratch.path("file\\a"))));
    EXPECT_FALSE(create_directory_tree(path("X:\\a")));
}

TEST(file_util, deletes_no_more_than_requested) {
    const scratch_folder scratch;
    scratch.write("outside/kept");
    scratch.write("a/b/file");
    scratch.write("single");
    scratch.write("*.txt");
    scratch.write("b.txt");
    // Deleting "a" has to remove this link and not follow it, or outside/kept would be gone as
    // well.
    fs::create_directory_symlink("../outside", scratch.native() / "a/link");
    EXPECT_FALSE(shell_delete(path(scratch.path("a")), false));
    EXPECT_TRUE(shell_delete(path(scratch.path("single")), false));
    EXPECT_TRUE(shell_delete(path(scratch.path("a\\")), true));
    EXPECT_TRUE(shell_delete(path(scratch.path("a")), true)); // nothing there any more
    EXPECT_TRUE(shell_delete(path(scratch.path("missing\\a")), false));
    EXPECT_TRUE(shell_delete(path(scratch.path("*.txt")), false)); // a name, no pattern
    EXPECT_THAT(content_of(scratch.native()), ElementsAre("b.txt: ", "outside", "outside/kept: "));

    // Brings the full path to at least 260 characters. The classic Windows limit of 260 includes
    // the terminating null, so this name is too long for the shell call, which must fail and leave
    // the file alone.
    const std::string name(260 - scratch.path("").size(), 'n');
    scratch.write(name);
    EXPECT_FALSE(shell_delete(path(scratch.path(name)), false));
    EXPECT_TRUE(fs::exists(scratch.native() / name));
}

TEST(file_util, copies_files_and_folders) {
    const scratch_folder scratch;
    scratch.write("a/one", "new");
    scratch.write("a/sub/two", "2");
    fs::create_symlink("one", scratch.native() / "a/link");
    scratch.write("b/one", "old");

    // The content goes straight into the existing folder and replaces b/one, while a/sub is left
    // out. Links are copied as links.
    EXPECT_TRUE(copy_path(path(scratch.path("a")), path(scratch.path("b")), false)); // only its files
    EXPECT_THAT(content_of(scratch.native() / "b"), ElementsAre("link -> one", "one: new"));
    EXPECT_TRUE(copy_path(path(scratch.path("a")), path(scratch.path("c\\d")), false));
    EXPECT_THAT(content_of(scratch.native() / "c/d"), ElementsAre("link -> one", "one: new"));

    EXPECT_TRUE(copy_path(path(scratch.path("a")), path(scratch.path("e")), true));
    EXPECT_EQ(content_of(scratch.native() / "e"), content_of(scratch.native() / "a"));
    // Unlike copy_path, this puts the folder itself into an existing target, so the copy is found
    // at b/a.
    EXPECT_TRUE(shell_copy(path(scratch.path("a")), path(scratch.path("b")), true));
    EXPECT_EQ(content_of(scratch.native() / "b/a"), content_of(scratch.native() / "a"));
    EXPECT_FALSE(shell_copy(path(scratch.path("a")), path(scratch.path("f")), false));
}

TEST(file_util, moves_without_replacing_more_than_requested) {
    const scratch_folder scratch;
    scratch.write("new", "new");
    scratch.write("old", "old");
    scratch.write("folder/file");
    // An existing file stops shell_move, while move_path replaces it. Neither a file nor a folder
    // may take the place of a folder through move_path.
    EXPECT_FALSE(shell_move(path(scratch.path("new")), path(scratch.path("old"))));
    EXPECT_FALSE(move_path(path(scratch.path("new")), path(scratch.path("folder"))));
    EXPECT_TRUE(move_path(path(scratch.path("new")), path(scratch.path("old"))));
    EXPECT_TRUE(shell_move(path(scratch.path("folder")), path(scratch.path("moved"))));
    EXPECT_THAT(content_of(scratch.native()), ElementsAre("moved", "moved/file: ", "old: new"));
}

TEST(file_util, moves_folders_to_another_volume) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    const scratch_folder scratch;
    scratch.write("a/sub/file", "1");
    // The link leads back to the folder above it, so a copy that followed it would run in circles.
    fs::create_directory_symlink("..", scratch.native() / "a/sub/link");
    // Taken before the move, because a successful move leaves no source to compare with.
    const auto before = content_of(scratch.native() / "a");
    EXPECT_TRUE(move_path(path(scratch.path("a")), path(volume.path("b"))));
    EXPECT_FALSE(fs::exists(scratch.native() / "a"));
    EXPECT_EQ(content_of(volume.native() / "b"), before);

    // The refused move must leave this new source whole, since the last step moves it to "c" and
    // expects to find the 2 there.
    scratch.write("a/sub/file", "2");
    EXPECT_FALSE(move_path(path(scratch.path("a")), path(volume.path("b")))); // does not replace a folder
    EXPECT_EQ(content_of(volume.native() / "b"), before);
    EXPECT_TRUE(shell_move(path(scratch.path("a")), path(volume.path("c"))));
    EXPECT_THAT(content_of(volume.native() / "c"), ElementsAre("sub", "sub/file: 2"));
}

TEST(file_util, keeps_what_is_saved_while_a_folder_moves_to_another_volume) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    const scratch_folder scratch;
    // Four digits in each name, from 1000 to 1999, and enough files that deleting them takes a
    // while.
    for (int i = 0; i < 1000; ++i) scratch.write("a/" + std::to_string(1000 + i));
    const fs::path first = scratch.native() / "a/1000", last = scratch.native() / "a/1999";
    std::atomic<bool> ended = false, saved = false;
    std::thread editor([&] {
        // Waits until the first file disappears, which shows that the copying is over and the
        // deletion has begun. The flag ends the wait if the move never deletes that file.
        while (!ended && fs::exists(first)) {
        }
        // The flush comes before the conversion, so saved is true only when the file could be
        // opened and the text was really written.
        saved = static_cast<bool>(std::ofstream(last) << "new" << std::flush);
    });
    // The result does not matter here, since a move that notices the change may rightly fail.
    move_path(path(scratch.path("a")), path(volume.path("b")));
    ended = true;
    editor.join();
    // A save that succeeded must survive in the source or in the copy. If the folder was already
    // gone, nothing was saved and nothing can be lost.
    EXPECT_TRUE(!saved || content_on_disk(last) == "new" ||
                content_on_disk(volume.native() / "b/1999") == "new");
}

TEST(file_util, moves_dangling_links) {
    const scratch_folder scratch;
    fs::create_symlink("nowhere", scratch.native() / "a");
    // A check that followed the link would find nothing to move, so the link itself has to be
    // treated as the source.
    EXPECT_TRUE(copy_then_delete(path(scratch.path("a")), path(scratch.path("b"))));
    EXPECT_THAT(content_of(scratch.native()), ElementsAre("b -> nowhere"));
}

TEST(file_util, keeps_what_was_to_be_moved_onto_itself) {
    const scratch_folder scratch;
    scratch.write("folder/file", "only one");
    // In each row the copy would land on its own source, and the deletion that follows would
    // destroy the only one. The folder as target means the file of the same name inside it, and
    // the last row names the same folder in other case with a trailing separator.
    const struct {
        const char *source, *target;
    } cases[] = {{"folder\\file", "folder\\file"},
                 {"folder\\file", "folder"},
                 {"folder", "folder"},
                 {"folder", "FOLDER\\"}};
    for (const auto& each : cases) {
        EXPECT_FALSE(copy_then_delete(path(scratch.path(each.source)), path(scratch.path(each.target))));
        EXPECT_THAT(content_of(scratch.native()), ElementsAre("folder", "folder/file: only one"))
            << each.source << " to " << each.target;
    }
}

TEST(file_util, keeps_the_source_when_anything_was_not_copied) {
    // Each row adds one entry to a/sub that cannot arrive complete. A listing skips "x\y", so it
    // would be missed; "FILE" and "file" become one name where case is ignored; "closed" cannot be
    // read; and "large" has 9 MiB, more than the volume holds. Deleting the source after any of
    // these would lose data.
    const struct {
        const char* what;
        std::function<void(const fs::path&)> make;
    } cases[] = {
        {"a name that listings leave out", [](const fs::path& in) { std::ofstream(in / "x\\y") << 1; }},
        {"a name in two cases", [](const fs::path& in) { std::ofstream(in / "FILE") << 1; }},
        {"a file that cannot be read",
         [](const fs::path& in) {
             std::ofstream(in / "closed") << 1;
             fs::permissions(in / "closed", fs::perms::none);
         }},
        {"more than fits",
         [](const fs::path& in) { std::ofstream(in / "large") << std::string(9 << 20, 'x'); }},
    };
    const enforced_permissions rights;
    // The volume and the folder are new for each row, so leftovers of one failure cannot influence
    // the next.
    for (const auto& each : cases) {
        const small_volume volume("tmpfs");
        if (!volume) GTEST_SKIP() << "mounting is not allowed here";
        const scratch_folder scratch;
        scratch.write("a/file", "1");
        scratch.write("a/sub/file", "2");
        each.make(scratch.native() / "a/sub");
        const auto before = content_of(scratch.native() / "a");
        EXPECT_FALSE(move_path(path(scratch.path("a")), path(volume.path("b")))) << each.what;
        // The target lies inside the source, so deleting the source would take the copy with it.
        EXPECT_FALSE(copy_then_delete(path(scratch.path("a")), path(scratch.path("a\\b")))) << each.what;
        EXPECT_EQ(content_of(scratch.native() / "a"), before) << each.what;
        // What had been copied before the failure must be removed again, so the target looks as if
        // nothing had been tried.
        EXPECT_THAT(content_of(volume.native()), IsEmpty()) << each.what;
    }
}

} // namespace
} // namespace halvesta::file_util
