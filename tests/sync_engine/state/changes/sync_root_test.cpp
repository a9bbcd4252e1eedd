/*
 * Tests how sync_root tells whether the folder at the root's path is the one that the journal
 * belongs to. It goes by the stored times of creation of the root and of its cache folder, and by
 * the mere presence of the cache folder where a volume gives no times. The flag passed to check
 * says whether this is a start, which decides what happens to a copy. The fixture takes a root on
 * volumes that differ in times and permissions, and each test then disturbs the folder or the
 * database.
 */
#include "sync_engine/state/changes/sync_root.h"

#include "support/small_volume.h"
#include "sync_engine/state/changes/watched_folder.h"
#include "sync_engine/state/stores/store_files.h"

#include <sys/stat.h>

namespace halvesta {
namespace {

using finding = sync_root::finding;
namespace fs = std::filesystem;

// Makes the journal non-empty, so that a test can see whether a check has kept or forgotten it.
void add_row(SyncDatabase& database) {
    const std::vector<file_node> nodes = numbered_nodes(0, 1);
    EXPECT_TRUE(database.write_nodes(pointers(nodes), store_error_code::uncounted, 7));
}

// A root that was taken, and whose journal has a row.
class sync_roots : public testing::TestWithParam<std::string> {
protected:
    void SetUp() override {
        if (!volume_) GTEST_SKIP() << GetParam() << " cannot be mounted here";
        // Nothing has made the folder yet, and even a start does not create it. Once it exists it
        // is still not known, because no times are stored; the next check takes it.
        EXPECT_EQ(root_.check(true), finding::missing);
        fs::create_directory(folder_.native());
        EXPECT_FALSE(root_.is_known());
        EXPECT_EQ(root_.check(false), finding::taken);
        EXPECT_TRUE(root_.is_known());
        add_row(folder_.database());
    }
    // Moves the root away and makes another one.
    void replace_root() {
        // The old root is kept with its cache folder, so that a test can move it back. The new one
        // has no cache folder.
        fs::rename(folder_.native(), folder_.native().parent_path() / "away");
        fs::create_directory(folder_.native());
    }
    fs::path cache() const { return folder_.native() / ".norvek.cache"; }

    // The order of these members matters: root_ refers to parts of folder_, which lies on volume_,
    // so they are built in this order and destroyed in reverse.
    const small_volume volume_{GetParam()};
    const bool has_times_ = GetParam() != "ramfs";
    watched_folder folder_{volume_.path("root")};
    sync_root root_{folder_.folder(), folder_.database()};
};

TEST_P(sync_roots, are_known_however_empty_they_are) {
    EXPECT_EQ(root_.check(true), finding::known);
    // Without times of creation, only the cache folder tells.
    fs::remove(cache());
    EXPECT_EQ(root_.is_known(), has_times_);
}

TEST_P(sync_roots, are_missing_when_another_folder_stands_there) {
    replace_root();
    for (const bool is_starting : {false, true}) EXPECT_EQ(root_.check(is_starting), finding::missing);
    // A check must leave no cache folder in a folder that is not the root, or that folder could
    // pass for the root on a volume without times.
    EXPECT_TRUE(fs::is_empty(folder_.native()));
    fs::create_directory(cache());
    root_.close_cache_folder(); // which stores the times of a root that is known
    // With times, the new folder stays unknown, which also shows that closing its cache folder has
    // not stored its times. On ramfs the cache folder alone is enough.
    EXPECT_EQ(root_.is_known(), !has_times_);

    fs::remove_all(folder_.native());
    EXPECT_EQ(root_.check(true), finding::missing);
    fs::rename(folder_.native().parent_path() / "away", folder_.native());
    EXPECT_EQ(root_.check(false), finding::known);
    folder_.database().close();
    EXPECT_FALSE(root_.is_known());
}

TEST_P(sync_roots, are_taken_anew_only_after_a_reset) {
    // Emptying the journal leaves the root's times stored, so another folder is still refused. It
    // is taken only when those are gone, too.
    EXPECT_TRUE(folder_.database().clear_journal());
    replace_root();
    EXPECT_EQ(root_.check(true), finding::missing);
    EXPECT_TRUE(folder_.database().set_root_times(std::nullopt));
    EXPECT_EQ(root_.check(false), finding::taken);
    EXPECT_TRUE(root_.is_known());
}

TEST_P(sync_roots, are_known_by_what_earlier_versions_have_stored) {
    const auto times = folder_.database().get_root_times();
    // Leaves only the root's own time, under the old key, as the database of an earlier version
    // has it. The database is closed meanwhile and opened again afterwards.
    const auto store = [&](time_value old) {
        folder_.database().close();
        run_sqlite3(folder_.account() / "filecache.db", "DELETE FROM config WHERE key LIKE 'root_%';"
                                                        "INSERT INTO config VALUES ('root_birth', '" +
                                                            std::to_string(old) + "')");
        EXPECT_TRUE(folder_.database().open(
            file_path::from_utf8(*platform::from_native_path(folder_.account().native()))));
    };
    // They saw no time of NTFS through FUSE.
    const bool had_times = GetParam() == "tmpfs";
    store(had_times ? times->folder : 0);
    EXPECT_EQ(root_.check(false), finding::known);
    // The check has also completed what was stored, so the time of the cache folder is back.
    EXPECT_EQ(folder_.database().get_root_times(), times);

    // Now what is stored contradicts the volume: no time where tmpfs had one, or a time of 1 where
    // none was seen. The cache folder, although present, does not outweigh that.
    store(had_times ? 0 : 1);
    EXPECT_EQ(root_.check(false), finding::missing);
}

TEST_P(sync_roots, keep_others_out_of_their_cache_folder) {
    const auto times = folder_.database().get_root_times();
    const bool has_permissions = GetParam() != "ntfs"; // not as it is mounted here
    const fs::perms closed = has_permissions ? fs::perms::owner_all : fs::perms::all;
    EXPECT_EQ(fs::status(cache()).permissions(), closed);
    fs::permissions(cache(), fs::perms(0755));
    root_.close_cache_folder();
    EXPECT_EQ(fs::status(cache()).permissions(), closed);
    EXPECT_EQ(root_.check(true), finding::known);
    // New permissions do not alter the times of creation, so what was stored must be the same as
    // before.
    EXPECT_EQ(folder_.database().get_root_times(), times);
}

TEST_P(sync_roots, are_not_known_by_the_cache_folder_of_another_user) {
    constexpr uid_t stranger = 4711;
    struct stat status{};
    // The owner is read back, because a volume may accept the call without changing anything.
    if (chown(cache().c_str(), stranger, -1) != 0 || stat(cache().c_str(), &status) != 0 ||
        status.st_uid != stranger)
        GTEST_SKIP() << "its owner cannot be changed here";
    EXPECT_TRUE(root_.is_cache_name_taken());
    // The cache folder of a stranger proves nothing, so only the root's time of creation can help,
    // which ramfs lacks. The journal is kept in both cases.
    EXPECT_EQ(root_.check(true), has_times_ ? finding::known : finding::missing);
    EXPECT_FALSE(folder_.database().is_journal_empty());
    fs::remove(cache());
    EXPECT_FALSE(root_.is_cache_name_taken());
}

// tmpfs has both times and permissions, ramfs has no times, and ntfs has no permissions as it is
// mounted here.
INSTANTIATE_TEST_SUITE_P(volumes, sync_roots, testing::Values("tmpfs", "ramfs", "ntfs"),
                         [](const auto& info) { return info.param; });

TEST(sync_root, is_known_by_either_time_if_it_is_a_mount_point) {
    const small_volume volume("ext4");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    watched_folder folder(volume.path(""));
    SyncDatabase& database = folder.database();
    sync_root root(folder.folder(), database);
    EXPECT_EQ(root.check(true), finding::taken);
    add_row(database);

    const root_times now = *database.get_root_times();
    const time_value summer = now.cache + microseconds_per_hour; // as FAT shows it
    // One matching time is enough, and the cache folder's may be off by an hour. A stored 0
    // matches nothing, and the swapped pair at the end shows that each time is compared only with
    // its own folder's.
    const std::pair<root_times, bool> cases[] = {
        {{now.folder, 1}, true},         {{1, now.cache}, true}, {{0, summer}, true},
        {{now.folder, 0}, true},         {{1, 1}, false},        {{0, 0}, false},
        {{now.cache, now.folder}, false}};
    for (const auto& [stored, is_known] : cases) {
        SCOPED_TRACE(std::to_string(stored.folder) + ' ' + std::to_string(stored.cache));
        EXPECT_TRUE(database.set_root_times(stored));
        EXPECT_EQ(root.is_known(), is_known);
        EXPECT_EQ(root.check(false), is_known ? finding::known : finding::missing);
        // A known root gets its present times stored, so {0, summer} becomes now. A missing one
        // keeps what was stored, so each case has to set its times first.
        EXPECT_EQ(database.get_root_times(), is_known ? now : stored);
    }

    // The last case has left the swapped times in the database.
    EXPECT_TRUE(database.set_root_times(now));
    // The root's own time has to carry the check now. The cache folder is made anew, so its stored
    // time becomes a later one while that of the root stays.
    fs::remove(volume.native() / ".norvek.cache");
    for (int i = 0; i < 2; ++i) EXPECT_EQ(root.check(false), finding::known);
    const root_times later = *database.get_root_times();
    EXPECT_EQ(later.folder, now.folder);
    EXPECT_GT(later.cache, now.cache);
}

// The first write to a folder of the lower layer makes a new one.
TEST(sync_root, stays_known_on_an_overlay_when_its_cache_folder_is_closed) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    for (const char* name : {"lower/root/.norvek.cache", "upper", "work", "all"})
        fs::create_directories(volume.native() / name);
    // Gives one mount option, such as lowerdir= followed by the path of the folder lower.
    const auto layer = [&](const std::string& name) {
        return name + "dir=" + (volume.native() / name).string();
    };
    const std::string layers = layer("lower") + ',' + layer("upper") + ',' + layer("work");
    ASSERT_EQ(mount("", (volume.native() / "all").c_str(), "overlay", 0, layers.c_str()), 0);
    watched_folder folder(volume.path("all\\root"));
    sync_root root(folder.folder(), folder.database());
    EXPECT_EQ(root.check(true), finding::taken);
    add_row(folder.database());
    const auto times = folder.database().get_root_times();
    // This write copies the folder up from the lower layer, which gives it a new time of creation.
    // The root must be known in spite of that, with the new times stored.
    root.close_cache_folder();
    EXPECT_EQ(root.check(false), finding::known);
    EXPECT_NE(folder.database().get_root_times(), times);
}

TEST(sync_root, forgets_the_journal_for_a_copy_only_at_a_start) {
    watched_folder folder;
    sync_root root(folder.folder(), folder.database());
    EXPECT_EQ(root.check(false), finding::taken);
    add_row(folder.database());
    const fs::path away = folder.native().parent_path() / "away";
    fs::rename(folder.native(), away);
    // The copy brings the cache folder along but has times of its own. That sets it apart from the
    // empty folder of replace_root, which is missing even at a start.
    fs::copy(away, folder.native(), fs::copy_options::recursive);
    EXPECT_EQ(root.check(false), finding::missing);
    EXPECT_FALSE(folder.database().is_journal_empty());
    // At a start the copy is taken as a new root, and the journal is emptied because it describes
    // the old one. While running, the same copy only counts as missing and costs nothing.
    EXPECT_EQ(root.check(true), finding::taken);
    EXPECT_TRUE(folder.database().is_journal_empty());
    EXPECT_EQ(folder.database().get_root_version(), 0);
}

} // namespace
} // namespace halvesta
