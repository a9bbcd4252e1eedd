#include "sync_engine/state/cache/old_versions.h"

#include "platform/files/path.h"
#include "support/small_volume.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/state/cache/cleared_folder.h"

#include <climits>
#include <gmock/gmock.h>
#include <sys/inotify.h>
#include <unistd.h>

using testing::AnyOf;
using testing::ElementsAre;
using testing::IsEmpty;

namespace halvesta {
namespace {

namespace fs = std::filesystem;

class old_versions_test : public testing::Test {
protected:
    static constexpr const char* monday = "20130401";
    static constexpr const char* tuesday = "20130402";

    // Creates a kept copy that contains its own name. Returns its line in the log.
    std::string keep(const std::string& day, const std::string& source, const std::string& name) {
        const std::string id = hex_encode(content_id(++count_));
        const std::string kept =
            ".norvek.cache/.delete/" + day + "/30/" + id.substr(38) + '/' + id + '_' + name;
        scratch.write("root/" + kept, name);
        return line(source, kept, id);
    }
    static std::string line(const std::string& source, std::string kept, const std::string& id) {
        std::ranges::replace(kept, '/', '\\');
        return source + "|\\" + kept + '|' + id + "|2100-1-1 0:0:0|4102444800\r\n";
    }
    void log(const std::string& day, const std::string& lines) {
        scratch.write("root/.norvek.cache/.delete/" + day + "/cache.log", lines);
    }
    // Returns the contents of the old versions, or of the oldest ones that have this size together.
    std::vector<std::string> found(std::uint64_t bytes = 1 << 20) {
        const file_path root = file_path::from_utf8(scratch.path("root"));
        std::vector<file_path> days;
        for (const char* day : {monday, tuesday})
            days.push_back(root.append(u".norvek.cache").append(u".delete").append_ascii(day));
        std::vector<std::string> contents;
        for (const old_version& version : find_old_versions(sync_folder(root), days, bytes)) {
            contents.push_back(content_on_disk(*platform::native_path(version.file.utf8())));
            EXPECT_EQ(version.size, contents.back().size());
        }
        return contents;
    }
    fs::path copy(const std::string& name) {
        for (const auto& entry : fs::recursive_directory_iterator(scratch.native()))
            if (entry.path().native().ends_with('_' + name)) return entry.path();
        return {};
    }

    const scratch_folder scratch;
    std::size_t count_ = 0;
};

TEST_F(old_versions_test, have_a_newer_one_that_is_there) {
    log(monday, keep(monday, "\\a", "a1") + keep(monday, "\\b", "b1") + keep(monday, "\\~$x|y", "x1") +
                    keep(monday, "\\in\\a", "only") + keep(monday, "\\a", "a2"));
    log(tuesday, keep(tuesday, "\\~$x|y", "x2") + keep(tuesday, "\\a", "a3") + keep(tuesday, "\\b", "b2"));
    EXPECT_THAT(found(), ElementsAre("a1", "b1", "x1", "a2"));
    EXPECT_THAT(found(3), ElementsAre("a1", "b1"));
    fs::remove(copy("a3"));
    EXPECT_THAT(found(), ElementsAre("a1", "b1", "x1"));
    fs::resize_file(copy("b2"), 0); // what a program has emptied brings nothing back
    EXPECT_THAT(found(), ElementsAre("a1", "x1"));
    last_write_time(copy("x1"),
                    fs::file_time_type::clock::now() + std::chrono::years(100)); // and this was saved
    EXPECT_THAT(found(), ElementsAre("a1"));
}

// Each has moved to where somebody has put the same content.
TEST_F(old_versions_test, may_all_be_gone) {
    std::string lines;
    for (const char* name : {"a1", "a2", "a3"}) lines += keep(monday, "\\a", name);
    for (const char* name : {"b1", "b2"}) lines += keep(monday, "\\b", name);
    log(monday, lines);
    for (const char* name : {"a1", "a2", "a3"}) fs::remove(copy(name));
    EXPECT_THAT(found(), ElementsAre("b1"));
}

// A power cut may tear the log at any byte, and the next line is appended there.
TEST_F(old_versions_test, are_never_the_newest_in_a_torn_log) {
    const std::string first = keep(monday, "\\a", "a1"), last = keep(monday, "\\a", "a2");
    const std::string other = keep(monday, "\\b", "b1");
    for (std::size_t length = 0; length <= last.size(); ++length) {
        log(monday, first + last.substr(0, length));
        EXPECT_THAT(found(), AnyOf(IsEmpty(), ElementsAre("a1"))) << length;
        log(monday, first + last.substr(0, length) + other + last);
        EXPECT_THAT(found(), AnyOf(IsEmpty(), ElementsAre("a1"))) << length;
    }
}

TEST_F(old_versions_test, are_not_what_an_edited_log_makes_of_them) {
    const std::string first = keep(monday, "\\a", "a1"), other = keep(monday, "\\b", "b1");
    const std::string id = hex_encode(content_id(1)), users = id + "_mine";
    scratch.write("root/" + users, "mine");
    scratch.write("elsewhere/" + users, "mine");
    const fs::path day = scratch.native() / "root/.norvek.cache/.delete" / monday;
    fs::create_directory_symlink(scratch.native() / "elsewhere", day / "link");
    fs::create_symlink(scratch.native() / "root" / users, day / users);
    fs::create_directory(day / (id + "_folder"));

    const std::string in_day = std::string(".norvek.cache/.delete/") + monday + '/';
    std::string renamed = first;
    renamed.replace(renamed.find("_a1"), 3, "_A1");
    const struct {
        const char* name;
        std::string lines;
    } cases[] = {
        {"a line twice", first + first},
        {"another case", first + renamed},
        {"out of the folder", line("\\b", in_day + "../../../" + users, id)},
        {"through a link", line("\\b", in_day + "link/" + users, id)},
        {"a link", line("\\b", in_day + users, id)},
        {"a folder", line("\\b", in_day + id + "_folder", id)},
        {"the log itself", line("\\b", in_day + "cache.log", id)},
        {"no id", line("\\b", in_day + "../../../" + users, "")},
        {"a folder's name with a line break",
         "\\x\r\n" + line("\\b", in_day + "30/" + id.substr(38) + '/' + id + "_a1", id)},
    };
    for (const auto& c : cases) {
        log(monday, c.lines + other);
        EXPECT_THAT(found(), IsEmpty()) << c.name;
    }
}

// A volume with a copy of 1 MB of each version of a file.
struct small_disk {
    explicit small_disk(const std::string& type, std::size_t bytes = small_volume::size)
        : volume(type, bytes) {
        if (!volume) return;
        fs::create_directory(volume.native() / "root");
        for (std::size_t version = 1; version <= 5; ++version) {
            std::ofstream(in.disk / "mailbox") << std::string(1 << 20, static_cast<char>('0' + version));
            EXPECT_FALSE(
                in.cache.keep_copy(in.folder.make_local_path(u"/mailbox"), content_id(version)).empty());
        }
    }
    // Returns the numbers of the versions that are left.
    std::string versions() const {
        std::string left;
        for (const fs::path& kept : in.kept()) left += content_on_disk(kept)[0];
        std::ranges::sort(left);
        return left;
    }

    const small_volume volume;
    cleared_folder in{volume.path("root"), volume.native() / "root"};
};

TEST(old_versions, make_room_for_what_does_not_fit) {
    small_disk disk("tmpfs"); // 3 MB are free
    if (!disk.volume) GTEST_SKIP() << "mounting is not allowed here";
    EXPECT_FALSE(disk.in.cache.make_room(1 << 20)); // it fits
    EXPECT_FALSE(disk.in.cache.make_room(7 << 20)); // it never will
    EXPECT_EQ(disk.versions(), "12345");
    disk.in.is_present = false;
    EXPECT_FALSE(disk.in.cache.make_room(7 << 19));
    EXPECT_EQ(disk.versions(), "12345");
    disk.in.is_present = true;
    const fs::path in_the_way = disk.in.disk / ".norvek.cache/room"; // of the test whether it fits
    fs::create_directory(in_the_way);
    EXPECT_FALSE(disk.in.cache.make_room(7 << 19));
    EXPECT_EQ(disk.versions(), "12345");
    fs::remove(in_the_way);
    EXPECT_TRUE(disk.in.cache.make_room(7 << 19));
    EXPECT_EQ(disk.versions(), "345");
    EXPECT_TRUE(disk.in.cache.make_room(1 << 20)); // it has failed together with the other one
    EXPECT_EQ(disk.versions(), "345");
}

// Such a volume fills what a file grows by with zeros, and a stick takes minutes for that.
TEST(old_versions, make_room_on_a_stick_without_filling_it) {
    small_disk disk("exfat", 10 << 20); // 3 MB are free
    if (!disk.volume) GTEST_SKIP() << "mounting exFAT is not possible here";
    const int changes = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    ASSERT_GE(inotify_add_watch(changes, (disk.in.disk / ".norvek.cache").c_str(), IN_MODIFY), 0);
    EXPECT_FALSE(disk.in.cache.make_room(1 << 20)); // it fits
    EXPECT_FALSE(disk.in.cache.make_room(8 << 20)); // it never will
    EXPECT_EQ(disk.versions(), "12345");
    EXPECT_TRUE(disk.in.cache.make_room(7 << 19));
    EXPECT_EQ(disk.versions(), "345");
    char change[sizeof(inotify_event) + NAME_MAX + 1];
    EXPECT_EQ(read(changes, change, sizeof change), -1) << "a file has grown";
    close(changes);
}

TEST(old_versions, keep_a_tenth_of_the_disk_free) {
    small_disk disk("tmpfs");
    if (!disk.volume) GTEST_SKIP() << "mounting is not allowed here";
    disk.in.cache.keep_disk_free();
    EXPECT_EQ(disk.versions(), "12345");
    std::ofstream(disk.in.disk / "film") << std::string(5 << 19, 'f');
    disk.in.cache.keep_disk_free();
    EXPECT_EQ(disk.versions(), "2345");
    std::ofstream(disk.in.disk / "longer film") << std::string(8 << 20, 'f');
    disk.in.cache.keep_disk_free();
    EXPECT_EQ(disk.versions(), "345");
}

TEST(old_versions, stay_behind_a_link) {
    small_disk disk("tmpfs");
    if (!disk.volume) GTEST_SKIP() << "mounting is not allowed here";
    const fs::path folder = disk.in.kept()[0].parent_path().parent_path(),
                   moved = disk.volume.native() / "moved";
    fs::rename(folder, moved);
    fs::create_directory_symlink(moved, folder);
    std::ofstream(disk.in.disk / "film") << std::string(5 << 19, 'f');
    disk.in.cache.keep_disk_free();
    fs::remove(folder);
    fs::rename(moved, folder);
    EXPECT_EQ(disk.versions(), "12345");
}

TEST(old_versions, stay_where_the_volume_tells_no_size) {
    small_disk disk("ramfs");
    if (!disk.volume) GTEST_SKIP() << "mounting is not allowed here";
    EXPECT_FALSE(disk.in.cache.make_room(1 << 20));
    disk.in.cache.keep_disk_free();
    EXPECT_EQ(disk.versions(), "12345");
}

} // namespace
} // namespace halvesta
