/*
 * Walks scratch folders with FileEnumerator and checks which entries come out, in which order and
 * with which attributes, and whether complete() admits that something was left out. The trees are
 * made under their Linux paths, while the walks and the expected names use the system's paths with
 * backslashes. Most checks compare the list that rest_of collects by calling Next() until the end.
 */
#include "sync_engine/base/files/file_enumerator.h"

#include "support/enforced_permissions.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

namespace halvesta::file_util {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;

// Returns the remaining entries of a walk, relative to its root.
std::vector<std::string> rest_of(FileEnumerator& walk, const std::string& root) {
    std::vector<std::string> found;
    // An empty path marks the end. The cut removes the root and one separator: with the root
    // "C:\scratch-x" of 12 characters, "C:\scratch-x\d\g.txt" becomes "d\g.txt".
    for (file_path path; !(path = walk.Next()).empty();) found.push_back(path.utf8().substr(root.size() + 1));
    return found;
}

std::vector<std::string> walk(const std::string& root, bool recursive, std::uint32_t types,
                              std::u16string_view pattern = {}) {
    FileEnumerator all(file_path::from_utf8(root), recursive, types, pattern);
    return rest_of(all, root);
}

TEST(file_enumerator, shows_what_is_asked_for) {
    const scratch_folder scratch;
    // The folder "c.txt" is named like a file, which shows that type and pattern are judged
    // separately.
    for (const char* name : {"a.txt", "b.doc", "c.txt/x.doc", "d/e/f.txt", "d/g.txt"}) scratch.write(name);
    const std::string root = scratch.path();
    EXPECT_THAT(walk(root, false, enum_files), ElementsAre("a.txt", "b.doc"));
    EXPECT_THAT(walk(root, false, enum_files | enum_directories),
                ElementsAre("a.txt", "b.doc", "c.txt", "d"));
    // A folder's files come before those of its subfolders, and the folder found last is entered
    // first: d, then d\e, and c.txt at the end.
    EXPECT_THAT(walk(root, true, enum_files),
                ElementsAre("a.txt", "b.doc", "d\\g.txt", "d\\e\\f.txt", "c.txt\\x.doc"));
    EXPECT_THAT(walk(root, true, enum_directories), ElementsAre("c.txt", "d", "d\\e"));
    // The pattern applies to the root's entries. The folder c.txt matches, so its x.doc is
    // returned; d does not match, so d\g.txt is missing although its own name would fit.
    EXPECT_THAT(walk(root, true, enum_files, u"*.txt"), ElementsAre("a.txt", "c.txt\\x.doc"));
    // Both folders below the root contribute a ".." entry. The name e does not fit "d*", but it
    // lies below a match.
    EXPECT_THAT(walk(root, true, enum_directories | enum_dot_dot, u"d*"),
                ElementsAre("d", "d\\..", "d\\e", "d\\e\\.."));
    EXPECT_THAT(walk(root + "\\missing", true, enum_files), IsEmpty());
}

TEST(file_enumerator, neither_shows_nor_enters_what_is_skipped) {
    class without_caches : public FileEnumerator {
    public:
        using FileEnumerator::FileEnumerator;

    protected:
        bool SkipEntry(const file_path& name) const override {
            // Asks the base class first, so that its own exclusions stay in force.
            return FileEnumerator::SkipEntry(name) || name.text() == u".cache";
        }
    };
    const scratch_folder scratch;
    for (const char* name : {"a", "b/.cache/c", "b/d"}) scratch.write(name);
    without_caches walk(file_path::from_utf8(scratch.path()), true, enum_files | enum_directories);
    EXPECT_THAT(rest_of(walk, scratch.path()), ElementsAre("a", "b", "b\\d"));
    // What SkipEntry excludes is left out on purpose and does not count as an omission.
    EXPECT_TRUE(walk.complete());
}

TEST(file_enumerator, returns_the_attributes_of_each_entry) {
    const scratch_folder scratch;
    scratch.write("a", "12345");
    scratch.write("b/c");
    FileEnumerator walk(file_path::from_utf8(scratch.path()), false, enum_files | enum_directories);
    // There is no current entry before the first Next(), nor after the end, so find_info() is null
    // at both points.
    EXPECT_EQ(walk.find_info(), nullptr);
    // Must be an ASSERT: after a failed Next() the lines below would dereference null.
    ASSERT_FALSE(walk.Next().empty());
    EXPECT_EQ(walk.find_info()->info.size, 5);
    // The file was written a moment ago. A minute to either side keeps both checks clear of slow
    // runs and coarse timestamps.
    EXPECT_TRUE(
        FileEnumerator::info_modified_since(*walk.find_info(), time_now() - 60 * microseconds_per_second));
    EXPECT_FALSE(
        FileEnumerator::info_modified_since(*walk.find_info(), time_now() + 60 * microseconds_per_second));
    ASSERT_FALSE(walk.Next().empty());
    EXPECT_TRUE(FileEnumerator::info_is_directory(*walk.find_info()));
    EXPECT_EQ(FileEnumerator::info_file_name(*walk.find_info()).text(), u"b");
    EXPECT_TRUE(walk.Next().empty());
    EXPECT_EQ(walk.find_info(), nullptr);
}

// A caller that mistook an omitted entry for a deleted one would delete it everywhere.
TEST(file_enumerator, reports_when_something_was_left_out) {
    // Each case adds one entry to folder b that the walk has to leave out. The link "up" leads
    // back to the root, so following it would go round in circles.
    const struct {
        const char* what;
        std::function<void(const fs::path&)> make;
    } cases[] = {
        {"a link to a folder", [](const fs::path& in) { fs::create_directory_symlink("..", in / "up"); }},
        {"a link to a file", [](const fs::path& in) { fs::create_symlink("../a", in / "to a"); }},
        {"a backslash", [](const fs::path& in) { std::ofstream(in / "x\\y"); }},
        {"two cases of a name", [](const fs::path& in) { std::ofstream(in / "KNOWN"); }},
    };
    for (const auto& each : cases) {
        const scratch_folder scratch;
        for (const char* name : {"a", "b/known"}) scratch.write(name);
        each.make(scratch.native() / "b");
        FileEnumerator walk(file_path::from_utf8(scratch.path()), true, enum_files);
        // The two are a and b\known; in the last case, either spelling of "known" may be the one
        // that is returned.
        EXPECT_EQ(rest_of(walk, scratch.path()).size(), 2) << each.what;
        EXPECT_FALSE(walk.complete()) << each.what;
    }
}

TEST(file_enumerator, reports_when_a_folder_cannot_be_read) {
    const scratch_folder scratch;
    scratch.write("closed/a");
    scratch.write("open/b");
    fs::permissions(scratch.native() / "closed", fs::perms::none);
    const enforced_permissions rights;
    FileEnumerator walk(file_path::from_utf8(scratch.path()), true, enum_files);
    EXPECT_THAT(rest_of(walk, scratch.path()), ElementsAre("open\\b"));
    // The walk goes on to the other folder after the failure, so complete() is what tells the
    // caller about it.
    EXPECT_FALSE(walk.complete());
    // Gives the rights back so that the scratch folder can be deleted; its destructor would ignore
    // the failure and leave the files behind.
    fs::permissions(scratch.native() / "closed", fs::perms::owner_all);
}

// Its names can be read, but nothing else: a file of unknown size must not look like one that was emptied.
TEST(file_enumerator, shows_no_file_that_it_cannot_examine) {
    const scratch_folder scratch;
    scratch.write("names only/a", "12345");
    // Read permission without search permission lets the names be listed, but not the size of a be
    // queried.
    fs::permissions(scratch.native() / "names only", fs::perms::owner_read);
    const enforced_permissions rights;
    FileEnumerator walk(file_path::from_utf8(scratch.path()), true, enum_files);
    EXPECT_THAT(rest_of(walk, scratch.path()), IsEmpty());
    EXPECT_FALSE(walk.complete());
    fs::permissions(scratch.native() / "names only", fs::perms::owner_all);
}

} // namespace
} // namespace halvesta::file_util
