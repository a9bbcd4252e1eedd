#include "sync_engine/state/cache/cache_file_mgr.h"

#include "framework/loaded_frame.h"
#include "platform/error.h"
#include "platform/files/volume.h"
#include "plugin_support/com/module_frame.h"
#include "support/enforced_permissions.h"
#include "support/fast_clock.h"
#include "support/small_volume.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/state/cache/cleared_folder.h"

#include <gmock/gmock.h>
#include <thread>

namespace halvesta {
namespace {

namespace fs = std::filesystem;

class cache_file_mgr_test : public testing::Test {
protected:
    // Creates a file in the root and moves it to the kept copies. Returns its name there, or an empty one.
    std::string keep(const std::string& name, const std::string& content, const std::string& id) {
        scratch.write("root/" + name, content);
        const file_path file = in.folder.make_local_path(platform::to_utf16('/' + name));
        return in.cache.keep_copy(file, id).base_name().utf8();
    }

    const scratch_folder scratch;
    const bool has_root = fs::create_directory(scratch.native() / "root");
    cleared_folder in{scratch.path("root"), scratch.native() / "root"};
};

TEST_F(cache_file_mgr_test, keeps_files_by_day_and_content_and_logs_them) {
    const std::string id = hex_encode(content_id(7));
    const std::string before = day_name(platform::to_local(platform::current_file_time()));
    EXPECT_EQ(keep("docs/a.txt", "content", content_id(7)), id + "_a.txt");
    const std::string after = day_name(platform::to_local(platform::current_file_time()));

    ASSERT_EQ(in.kept().size(), 1);
    const fs::path kept = in.kept()[0], day = kept.parent_path().parent_path().parent_path();
    EXPECT_THAT(day.filename(), testing::AnyOf(before, after));
    EXPECT_EQ(kept, in.disk / ".norvek.cache/.delete" / day.filename() / "30/37" / (id + "_a.txt"));
    const std::string folder = ".norvek.cache\\\\.delete\\\\[0-9]{8}\\\\30\\\\37\\\\";
    EXPECT_THAT(content_on_disk(day / "cache.log"),
                testing::MatchesRegex("\\\\docs\\\\a.txt\\|\\\\" + folder + id + "_a.txt\\|" + id +
                                      "\\|[0-9]+-[0-9]+-[0-9]+ [0-9]+:[0-9]+:[0-9]+\\|[0-9]+\r\n"));

    ASSERT_EQ(in.cache.copies_of(content_id(7)).size(), 1);
    EXPECT_EQ(in.cache.copies_of(content_id(7))[0].base_name().utf8(), id + "_a.txt");
    EXPECT_TRUE(in.cache.copies_of(content_id(8)).empty());
    fs::remove(kept);
    EXPECT_TRUE(in.cache.copies_of(content_id(7)).empty());
    for (const std::size_t length : {0, 19, 21}) EXPECT_EQ(keep("b.txt", "b", std::string(length, 'x')), "");
    EXPECT_THAT(in.names(), testing::ElementsAre("b.txt", "docs"));
}

TEST_F(cache_file_mgr_test, replaces_no_copy_and_cuts_long_names_between_characters) {
    std::string kanji, emoji;
    for (int i = 0; i < 85; ++i) kanji += "漢";
    for (int i = 0; i < 63; ++i) emoji += "😀";
    std::size_t count = 0;
    for (const std::string& name : {std::string("a.txt"), std::string(255, 'a'), kanji, emoji + "abc"})
        for (int copy = 0; copy < 3; ++copy) {
            const std::string kept = keep(name, std::to_string(++count), content_id(1));
            EXPECT_THAT(kept, testing::StartsWith(hex_encode(content_id(1)) + '_')) << name;
            EXPECT_LE(platform::to_utf16(kept).size(), 204);
            EXPECT_EQ(kept.find("\uFFFD"), kept.npos) << kept;
            EXPECT_EQ(kept.ends_with("..._"), name != "a.txt") << kept;
        }
    std::set<std::string> contents;
    for (const fs::path& kept : in.kept()) contents.insert(content_on_disk(kept));
    EXPECT_EQ(contents.size(), count);
}

// Others may be able to put a folder there, in which they could read what is kept.
TEST_F(cache_file_mgr_test, uses_no_folder_of_another_user) {
    constexpr uid_t stranger = 4711;
    const fs::path cache = in.disk / ".norvek.cache", aside = in.disk / "aside";
    EXPECT_NE(keep("a", "a", content_id(1)), "");
    for (const fs::path& folder : {cache, cache / ".delete"}) {
        fs::rename(folder, aside);
        fs::copy(aside, folder, fs::copy_options::recursive);
        for (const auto& copied : fs::recursive_directory_iterator(folder))
            if (chown(copied.path().c_str(), stranger, -1) != 0)
                GTEST_SKIP() << "giving folders to others needs root";
        ASSERT_EQ(chown(folder.c_str(), stranger, -1), 0);
        EXPECT_EQ(keep("b", "b", content_id(2)), "") << folder;
        EXPECT_EQ(platform::last_error(), platform::access_denied);
        EXPECT_TRUE(in.cache.copies_of(content_id(1)).empty());
        fs::remove_all(folder);
        fs::rename(aside, folder);
    }
    // On some volumes all files belong to somebody else.
    for (const fs::path& folder : {in.disk, cache, cache / ".delete"})
        ASSERT_EQ(chown(folder.c_str(), stranger, -1), 0);
    fs::permissions(cache, fs::perms::all);
    EXPECT_NE(keep("b", "b", content_id(2)), "");
    EXPECT_TRUE(in.root.may_use(in.folder.cache_folder()));
    EXPECT_EQ(fs::status(cache).permissions(), fs::perms::owner_all);
}

TEST_F(cache_file_mgr_test, keeps_nothing_behind_a_link) {
    const fs::path elsewhere = scratch.native() / "elsewhere";
    fs::create_directory(elsewhere);
    fs::create_directory_symlink(elsewhere, in.disk / ".norvek.cache");
    EXPECT_EQ(keep("a", "a", content_id(1)), "");
    EXPECT_TRUE(fs::is_empty(elsewhere));
}

TEST_F(cache_file_mgr_test, keeps_copies_for_thirty_days_of_the_calendar) {
    const fs::path days = in.disk / ".norvek.cache/.delete";
    for (const char* day :
         {"20121231", "20130228", "20130301", "20130302", "20130331", "2013030", "2013010a"})
        scratch.write("root/.norvek.cache/.delete/" + std::string(day) + "/ab/cd/file");
    const platform::file_time now = platform::from_local({.year = 2013, .month = 3, .day = 31, .hour = 12});
    in.is_present = false;
    in.cache.clean_up(now);
    EXPECT_EQ(names_on_disk(days).size(), 7);
    in.is_present = true;
    in.cache.clean_up(now);
    EXPECT_THAT(names_on_disk(days),
                testing::UnorderedElementsAre("20130302", "20130331", "2013030", "2013010a"));
}

TEST_F(cache_file_mgr_test, cleans_up_once_a_day) {
    const fs::path expired = in.disk / ".norvek.cache/.delete/20130301";
    fs::create_directories(expired);
    const fast_clock day_in_a_second(86'400);
    framework::loaded_frame frame;
    plugin_support::module_frame = frame.frame.get();
    std::optional<cache_file_mgr> cache;
    frame.run([&] { cache.emplace(in.root).start(); });
    EXPECT_FALSE(fs::exists(expired));
    fs::create_directories(expired);
    while (fs::exists(expired)) std::this_thread::yield();
    frame.run([&] { cache.reset(); });
    frame.stop();
    plugin_support::module_frame = nullptr;
}

TEST(guarded_folder, has_its_changes_on_the_disk_after_a_flush) {
    const small_volume volume("ext4");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    fs::create_directories(volume.native() / "root/folder");
    std::ofstream(volume.native() / "root/folder/a.txt") << "synced";
    std::ofstream(volume.native() / "root/folder/b.txt") << "edited";
    cleared_folder in(volume.path("root"), volume.native() / "root");
    ASSERT_TRUE(platform::flush_volume(volume.path("root")));

    EXPECT_EQ(in.clearer.keep_copy(in.synced_node(u"/folder/a.txt", content_id(1))), clear_result::removed);
    EXPECT_EQ(in.clearer.move_aside(u"/folder/b.txt"), clear_result::moved_aside);
    EXPECT_TRUE(in.root.create_folders(in.folder.make_local_path(u"/new/folder")));
    ASSERT_TRUE(in.root.flush());
    ASSERT_TRUE(volume.cut_power() && volume.remount());
    EXPECT_THAT(in.names(), testing::ElementsAre("folder", "new"));
    EXPECT_TRUE(fs::exists(in.disk / "new/folder"));
    EXPECT_THAT(names_on_disk(in.disk / "folder"), testing::ElementsAre(testing::StartsWith("b(")));
    ASSERT_EQ(in.kept().size(), 1);
    EXPECT_EQ(content_on_disk(in.kept()[0]), "synced");
}

// Otherwise it would keep everything that arrives from being recorded.
TEST(guarded_folder, flushes_despite_a_folder_that_may_not_be_listed) {
    const scratch_folder scratch;
    cleared_folder in(scratch.path(), scratch.native());
    const enforced_permissions rights;
    const fs::path closed = in.disk / "closed";
    for (const int mode : {0300, 0}) {
        fs::remove_all(closed);
        EXPECT_TRUE(in.root.create_folders(in.folder.make_local_path(u"/closed/a/b")));
        fs::permissions(closed, static_cast<fs::perms>(mode));
        EXPECT_TRUE(in.root.flush()) << mode;
        fs::permissions(closed, fs::perms::owner_all);
    }
}

} // namespace
} // namespace halvesta
