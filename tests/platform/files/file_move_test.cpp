/*
 * Moves, copies and deletes real files in scratch folders and checks three things: the returned
 * bool, last_error and what is on disk afterwards. The program defines renameat2, renameat and
 * linkat itself and passes them on as raw system calls, so that a test can interfere just before a
 * name changes. Two globals steer this: before_rename runs a function once, and raced_path makes
 * renameat2 fail and lets a rival file appear. Both outlive a test, so they must be empty again
 * when it ends.
 */
#include "platform/error.h"
#include "platform/files/file.h"
#include "support/scratch_folder.h"
#include "support/small_volume.h"

#include <cerrno>
#include <functional>
#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

// Simulates a network file system: rename flags are unsupported, and another client creates this path first.
static std::string raced_path;

// Opening the stream truncates, so a second call resets the rival file to "others" even if a move
// has replaced it meanwhile.
static void create_raced_path() {
    if (!raced_path.empty()) std::ofstream(raced_path) << "others";
}

// Is called once, when everything is ready for the next rename.
static std::function<void()> before_rename;

// Takes the place of the C library's function of the same name, which needs default visibility for
// callers in shared libraries.
extern "C" [[gnu::visibility("default")]] int renameat2(int from_folder, const char* from, int to_folder,
                                                        const char* to, unsigned flags) noexcept {
    // The exchange empties the hook before it runs, so a rename made by the hook itself cannot
    // start it again.
    if (before_rename) std::exchange(before_rename, nullptr)();
    // The raw system call is needed here: calling renameat2 by name would end up in this function
    // again.
    if (raced_path.empty())
        return static_cast<int>(syscall(SYS_renameat2, from_folder, from, to_folder, to, flags));
    // The kernel reports EINVAL for flags that a file system does not know. While raced_path is
    // set, this happens with any flags, even 0.
    errno = EINVAL;
    return -1;
}

// Without flags, renameat2 acts like renameat, and some architectures offer no system call for the
// latter.
extern "C" [[gnu::visibility("default")]] int renameat(int from_folder, const char* from, int to_folder,
                                                       const char* to) noexcept {
    create_raced_path();
    return static_cast<int>(syscall(SYS_renameat2, from_folder, from, to_folder, to, 0));
}

// Unlike a rename, a link fails with EEXIST if the name is taken, so a rival file created here has
// to survive.
extern "C" [[gnu::visibility("default")]] int linkat(int from_folder, const char* from, int to_folder,
                                                     const char* to, int flags) noexcept {
    create_raced_path();
    return static_cast<int>(syscall(SYS_linkat, from_folder, from, to_folder, to, flags));
}

namespace {

using namespace platform;
namespace fs = std::filesystem;

// Names are compared without regard to case: B.TXT collides with b.txt under fail, while
// fail_in_same_case lets both stand side by side. Changing the case of the file's own name, as
// from a.txt to A.txt, is no collision.
TEST(file_move, never_replaces_unless_asked) {
    struct move_case {
        std::string from, to;
        if_exists target;
        // no_error also means that the move has to return true.
        std::uint32_t error;
        std::vector<std::string> then; // the names in the folder afterwards
    };
    const std::vector<std::string> unchanged{"a.txt", "b.txt", "folder"};
    const move_case cases[] = {
        {"a.txt", "new.txt", if_exists::fail, no_error, {"b.txt", "folder", "new.txt"}},
        {"folder", "new", if_exists::fail, no_error, {"a.txt", "b.txt", "new"}},
        {"a.txt", "b.txt", if_exists::fail, already_exists, unchanged},
        {"a.txt", "B.TXT", if_exists::fail, already_exists, unchanged},
        {"a.txt", "B.TXT", if_exists::fail_in_same_case, no_error, {"B.TXT", "b.txt", "folder"}},
        {"a.txt", "b.txt", if_exists::fail_in_same_case, already_exists, unchanged},
        {"a.txt", "b.txt", if_exists::replace, no_error, {"b.txt", "folder"}},
        {"a.txt", "folder", if_exists::replace, access_denied, unchanged},
        {"folder", "a.txt", if_exists::replace, access_denied, unchanged},
        {"a.txt", "A.txt", if_exists::fail, no_error, {"A.txt", "b.txt", "folder"}},
        {"folder", "FOLDER", if_exists::fail, no_error, {"FOLDER", "a.txt", "b.txt"}},
        {"a.txt", "a.txt", if_exists::fail, no_error, unchanged},
        {"folder", "folder", if_exists::fail, no_error, unchanged},
        {"missing", "new", if_exists::fail, file_not_found, unchanged},
        {"a.txt", "missing\\a.txt", if_exists::fail, path_not_found, unchanged},
        {"missing\\a.txt", "new", if_exists::fail, path_not_found, unchanged},
    };
    for (const move_case& c : cases) {
        SCOPED_TRACE(c.from + " to " + c.to);
        // Each case changes names, so each starts with a new folder.
        const scratch_folder folder;
        folder.write("a.txt", "a");
        folder.write("b.txt", "b");
        fs::create_directory(folder.native() / "folder");
        // Clears what a failed case before this one has left, so that no_error after a success is
        // not compared with an old error.
        set_last_error(no_error);
        EXPECT_EQ(move_file(folder.path(c.from), folder.path(c.to), c.target), c.error == no_error);
        EXPECT_EQ(last_error(), c.error);
        EXPECT_THAT(names_on_disk(folder.native()), testing::UnorderedElementsAreArray(c.then));
    }
}

// The source and the target are one file here, reached by two paths. Clearing the target away
// first would destroy the only content.
TEST(file_move, never_loses_a_file_that_is_already_there) {
    const scratch_folder folder;
    folder.write("folder/a.txt", "a");
    fs::create_directory_symlink("folder", folder.native() / "link");
    const std::string file = folder.path("folder\\a.txt");
    EXPECT_TRUE(move_file(file, folder.path("link\\a.txt"), if_exists::replace));
    // Through the link this is just a change of case in the same folder, so it succeeds without
    // being asked to replace.
    EXPECT_TRUE(move_file(file, folder.path("link\\A.txt"))) << last_error();
    EXPECT_THAT(names_on_disk(folder.native() / "folder"), testing::ElementsAre("A.txt"));

    // Now one file has two names. A plain rename between them reports success on POSIX and leaves
    // both, so the move has to notice this itself. The variable file still says a.txt and finds
    // A.txt.
    fs::create_hard_link(folder.native() / "folder/A.txt", folder.native() / "b.txt");
    EXPECT_FALSE(move_file(file, folder.path("b.txt"), if_exists::replace));
    EXPECT_EQ(last_error(), sharing_violation);
    EXPECT_FALSE(move_file(file, folder.path("b.txt")));
    EXPECT_EQ(last_error(), already_exists);

    // Renaming the link over b.txt would leave a link that points to itself, and the content would
    // be gone.
    fs::create_symlink("b.txt", folder.native() / "link to b");
    EXPECT_FALSE(move_file(folder.path("link to b"), folder.path("b.txt"), if_exists::replace));
    EXPECT_EQ(last_error(), sharing_violation);
    EXPECT_EQ(content_on_disk(folder.native() / "b.txt"), "a");
}

// Whoever may write to a folder can exchange others in it at any moment.
TEST(file_move, reaches_the_folders_that_were_found_and_not_a_link_in_their_place) {
    const scratch_folder scratch;
    const fs::path shared = scratch.native() / "shared", own = scratch.native() / "own";
    scratch.write("shared/from/file", "shared");
    // It has the same name as the file to be moved, so a path that is looked up again after the
    // exchange would take this one instead.
    scratch.write("own/file", "own");
    fs::create_directory(shared / "to");
    // Runs at the first renameat2, when the move has already chosen its folders. Both are renamed
    // to "old from" and "old to", and links to own take their names.
    before_rename = [&] {
        for (const char* folder : {"from", "to"}) {
            fs::rename(shared / folder, shared / (std::string("old ") + folder));
            fs::create_directory_symlink(own, shared / folder);
        }
    };
    const auto below = [&](const std::string& name) {
        return path_argument(scratch.path(name), scratch.path().size());
    };
    EXPECT_TRUE(move_file(below("shared\\from\\file"), below("shared\\to\\moved")));
    // Nothing was taken from own and nothing was put there.
    EXPECT_THAT(names_on_disk(own), testing::ElementsAre("file"));
    EXPECT_EQ(content_on_disk(own / "file"), "own");
    // The file arrived in the folder that was called "to" when the move began, under its present
    // name.
    EXPECT_EQ(content_on_disk(shared / "old to/moved"), "shared");
}

// As in a container: the kernel cannot rename a folder that comes from the lower layer.
TEST(file_move, takes_a_folder_of_an_overlay_with_the_files_that_are_open) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    const fs::path all = volume.native(), merged = all / "merged";
    for (const char* folder : {"lower/a/sub", "lower/b/sub", "upper", "work", "merged"})
        fs::create_directories(all / folder);
    // On Linux a backslash is an ordinary character in a name, though paths given to move_file use
    // it as a separator. The lower layer is filled before mounting, since it must not change
    // underneath an overlay.
    for (const char* file : {"a/no\\name", "a/sub/open", "b/one", "b/sub/held", "b/two"})
        std::ofstream(all / "lower" / file) << "old";
    // An unusual mode, so that a folder made anew with default permissions would be noticed below.
    fs::permissions(all / "lower/a", fs::perms{0750});
    // An overlay needs its upper and work folders on one file system, hence a volume that holds
    // everything.
    const std::string layers = "lowerdir=" + (all / "lower").string() +
                               ",upperdir=" + (all / "upper").string() +
                               ",workdir=" + (all / "work").string();
    if (mount("none", merged.c_str(), "overlay", 0, layers.c_str()) != 0)
        GTEST_SKIP() << "there is no overlay";

    // Opened without the platform's functions and kept open during the move. What is written later
    // must reach the moved file, so a copy of its content would not do: it would end as "old"
    // without " and new".
    std::ofstream open(merged / "a/sub/open", std::ios::app);
    EXPECT_TRUE(move_file(volume.path("merged\\a"), volume.path("merged\\moved")));
    open << " and new" << std::flush;
    open.close();
    EXPECT_THAT(names_on_disk(merged / "moved"), testing::UnorderedElementsAre("no\\name", "sub"));
    EXPECT_EQ(content_on_disk(merged / "moved/sub/open"), "old and new");
    EXPECT_EQ(status(merged / "moved").permissions(), fs::perms{0750});

    // Does not share deletion and lies two levels down, so the refusal has to come from a file
    // deep inside the folder.
    unique_handle held = open_file(volume.path("merged\\b\\sub\\held"), {.share = share_read});
    EXPECT_FALSE(move_file(volume.path("merged\\b"), volume.path("merged\\not moved")));
    EXPECT_EQ(last_error(), sharing_violation);
    // A refused move leaves the folder complete, and no half-filled "not moved" appears beside it.
    EXPECT_THAT(names_on_disk(merged / "b"), testing::UnorderedElementsAre("one", "sub", "two"));
    EXPECT_EQ(content_on_disk(merged / "b/sub/held"), "old");
    EXPECT_THAT(names_on_disk(merged), testing::UnorderedElementsAre("b", "moved"));
    // The handle is closed first, as it keeps the overlay busy. Detaching then removes the mount
    // even if something still uses it.
    held.reset();
    umount2(merged.c_str(), MNT_DETACH);
}

TEST(file_move, replaces_nothing_where_rename_flags_are_unsupported) {
    const scratch_folder folder;
    folder.write("a.txt", "a");
    // From here on renameat2 fails, and the other two functions create b.txt just before they act.
    // A check for b.txt made earlier would find nothing.
    raced_path = folder.native() / "b.txt";
    EXPECT_FALSE(move_file(folder.path("a.txt"), folder.path("b.txt")));
    EXPECT_EQ(last_error(), already_exists);
    EXPECT_EQ(content_on_disk(raced_path), "others");
    EXPECT_TRUE(move_file(folder.path("a.txt"), folder.path("b.txt"), if_exists::replace));
    EXPECT_EQ(content_on_disk(raced_path), "a");
    // The rival file no longer takes the target's name, so the move succeeds. That "elsewhere"
    // exists afterwards shows that a substitute for renameat2 was used.
    raced_path = folder.native() / "elsewhere";
    EXPECT_TRUE(move_file(folder.path("b.txt"), folder.path("c.txt")));
    EXPECT_THAT(names_on_disk(folder.native()), testing::UnorderedElementsAre("c.txt", "elsewhere"));
    // Left set, it would make renameat2 fail in the tests that follow.
    raced_path.clear();
}

// Gives each test a large file "old" and a small one "there". Their sizes, 5,000,000 and 5, tell
// which content a name has.
class file_copy : public testing::Test {
protected:
    file_copy() {
        folder.write("old", std::string(size, 'o'));
        folder.write("there", "there");
        // An hour back, so that a copied time cannot be mistaken for the time of copying.
        fs::last_write_time(folder.native() / "old",
                            fs::file_time_type::clock::now() - std::chrono::hours(1));
    }
    auto names() const { return names_on_disk(folder.native()); }

    static constexpr std::uint64_t size = 5'000'000;
    // Must be declared before the paths, which are built from it in the order of declaration.
    const scratch_folder folder;
    const std::string old = folder.path("old"), made = folder.path("made"), there = folder.path("there");
};

TEST_F(file_copy, keeps_content_and_time_and_reports_its_progress) {
    std::vector<std::uint64_t> steps;
    EXPECT_TRUE(copy_file(old, made, if_exists::fail, [&](std::uint64_t copied, std::uint64_t of) {
        EXPECT_EQ(of, size);
        // Checked at each step, including the last: the target's name appears only after the final
        // report.
        EXPECT_FALSE(get_file_info(made)) << "half a file must not pass for a whole one";
        steps.push_back(copied);
        return true;
    }));
    EXPECT_GT(steps.size(), 3);
    EXPECT_TRUE(std::ranges::is_sorted(steps));
    EXPECT_EQ(steps.back(), size);
    EXPECT_EQ(get_file_info(made)->size, size);
    EXPECT_EQ(get_file_info(made)->written, get_file_info(old)->written);
}

TEST_F(file_copy, replaces_only_when_asked) {
    EXPECT_FALSE(copy_file(old, there));
    // A copy reports file_exists where a move reports already_exists.
    EXPECT_EQ(last_error(), file_exists);
    EXPECT_EQ(get_file_info(there)->size, 5);
    EXPECT_TRUE(copy_file(old, there, if_exists::replace));
    EXPECT_EQ(get_file_info(there)->size, size);
    EXPECT_THAT(names(), testing::UnorderedElementsAre("old", "there"));
}

// The target is free when the copy starts and is created from within the progress function. The
// copy has to find this out when it puts its result in place; the size 5 is that of "other".
TEST_F(file_copy, keeps_a_target_that_was_created_meanwhile) {
    EXPECT_FALSE(copy_file(old, made, if_exists::fail, [&](std::uint64_t, std::uint64_t) {
        folder.write("made", "other");
        return true;
    }));
    EXPECT_EQ(last_error(), file_exists);
    EXPECT_EQ(get_file_info(made)->size, 5);
    EXPECT_THAT(names(), testing::UnorderedElementsAre("old", "there", "made"));
}

// The same file by its own path, in another case and through a link to the folder. Emptying the
// target would empty the source.
TEST_F(file_copy, is_refused_onto_the_file_itself) {
    fs::create_directory_symlink(".", folder.native() / "here");
    for (const std::string& same : {old, folder.path("OLD"), folder.path("here\\old")}) {
        EXPECT_FALSE(copy_file(old, same, if_exists::replace)) << same;
        EXPECT_EQ(last_error(), sharing_violation);
    }
}

TEST_F(file_copy, leaves_nothing_behind_when_it_is_cancelled) {
    // Continues at 0 bytes and stops at the first report of any progress, so some data has been
    // copied by then.
    const auto end_in_the_middle = [](std::uint64_t copied, std::uint64_t) { return copied == 0; };
    for (const std::string& target : {made, there}) {
        EXPECT_FALSE(copy_file(old, target, if_exists::replace, end_in_the_middle));
        EXPECT_EQ(last_error(), request_aborted);
    }
    // Neither a partial target nor a temporary file remains, and "there" keeps its 5 bytes
    // although replacing was allowed.
    EXPECT_THAT(names(), testing::UnorderedElementsAre("old", "there"));
    EXPECT_EQ(get_file_info(there)->size, 5);
}

TEST(file_delete, deletes_files_and_links_but_no_folders) {
    const scratch_folder folder;
    folder.write("a.txt");
    fs::create_directory(folder.native() / "sub");
    fs::create_symlink("a.txt", folder.native() / "link");
    // Removes the link itself, found in another case, and not the file it points to.
    EXPECT_TRUE(delete_file(folder.path("LINK")));
    EXPECT_THAT(names_on_disk(folder.native()), testing::UnorderedElementsAre("a.txt", "sub"));
    EXPECT_TRUE(delete_file(folder.path("a.txt")));
    EXPECT_FALSE(delete_file(folder.path("a.txt")));
    EXPECT_EQ(last_error(), file_not_found);
    EXPECT_FALSE(delete_file(folder.path("sub")));
    EXPECT_EQ(last_error(), access_denied);
}

} // namespace
