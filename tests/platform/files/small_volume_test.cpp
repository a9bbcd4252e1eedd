/*
 * Runs file operations on small mounted volumes, where a full disk, a move to another file system
 * and a race with another program can be provoked at will. The tests of the fixture run on tmpfs
 * and on ext4, and move files from a scratch folder to the volume. Such a move cannot be a plain
 * rename, so the move tests check that no step of it loses a file, overwrites one unasked or
 * leaves half of one. The tests below the fixture's mount volumes of their own. A test is skipped
 * if its volume cannot be mounted.
 */
#include "platform/error.h"
#include "platform/files/file.h"
#include "support/small_volume.h"

#include <algorithm>
#include <atomic>
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <thread>

namespace {

using namespace platform;

// File systems differ in what they keep after a failed resize.
class small_volume_files : public testing::TestWithParam<std::string> {
protected:
    // A skip in SetUp keeps the test body from running, so the bodies use the volume without
    // checking it again.
    void SetUp() override {
        if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    }
    std::uintmax_t free_space() const { return std::filesystem::space(volume.native()).available; }

    const small_volume volume{GetParam()};
    const scratch_folder elsewhere;
    // Members are initialized in the order of their declaration, so the volume has to stay above
    // the path that is made from it.
    const std::string path = volume.path("a.bin");
};

TEST_P(small_volume_files, show_a_full_disk_when_they_grow) {
    const unique_handle file =
        open_file(path, {.access = access_read | access_write, .disposition = create_new});
    ASSERT_TRUE(write_at(file.get(), 0, "head", 4));
    ASSERT_TRUE(flush(file.get())); // until then the head takes no space
    const auto before = free_space();
    EXPECT_FALSE(resize(file.get(), small_volume::size * 2));
    EXPECT_EQ(last_error(), disk_full);
    // A write far behind the end grows the file like any other.
    EXPECT_FALSE(write_at(file.get(), small_volume::size * 2, "tail", 4));
    EXPECT_EQ(last_error(), disk_full);
    // Neither failed attempt may leave a trace: the size is still that of "head", and the next
    // check shows that the space was given back.
    EXPECT_EQ(get_file_info(file.get())->size, 4);
    EXPECT_GE(free_space() + 4096, before); // ext4 keeps a block for the file's extent tree

    // Reserved space can be written even if the disk fills up meanwhile.
    ASSERT_TRUE(resize(file.get(), small_volume::size / 2));
    // The second file takes all the space that is left, one megabyte at a time, until a write
    // fails. If the resize above had only set the size without reserving blocks, the writes into
    // the first file would now fail as well.
    const unique_handle filler =
        open_file(volume.path("b.bin"), {.access = access_write, .disposition = create_new});
    const std::string megabyte(1 << 20, 'x');
    std::uint64_t filled = 0;
    while (write_at(filler.get(), filled, megabyte.data(), megabyte.size())) filled += megabyte.size();
    EXPECT_EQ(last_error(), disk_full);
    EXPECT_GT(filled, 0);
    for (std::uint64_t at = 0; at < small_volume::size / 2; at += megabyte.size())
        EXPECT_TRUE(write_at(file.get(), at, megabyte.data(), megabyte.size())) << at;
}

TEST_P(small_volume_files, come_from_other_volumes_whole_or_not_at_all) {
    elsewhere.write("fits", "content");
    elsewhere.write("other", "other");
    elsewhere.write("too big", std::string(small_volume::size * 2, 'x'));
    // The time is read before the move, because the source is gone afterwards. A copy would get a
    // new time unless the move carries the old one over.
    const auto written = get_file_info(elsewhere.path("fits"))->written;

    EXPECT_TRUE(move_file(elsewhere.path("fits"), path)) << last_error();
    EXPECT_FALSE(get_file_info(elsewhere.path("fits")));
    EXPECT_EQ(get_file_info(path)->size, 7);
    EXPECT_EQ(get_file_info(path)->written, written);

    EXPECT_FALSE(move_file(elsewhere.path("other"), path));
    EXPECT_EQ(last_error(), already_exists);
    // The file is twice the size of the volume, so the copy fails midway. It is tried over an
    // existing target, which has to keep its 7 bytes, and with a free name, which must not appear.
    for (const std::string& target : {path, volume.path("b.bin")}) {
        EXPECT_FALSE(move_file(elsewhere.path("too big"), target, if_exists::replace));
        EXPECT_EQ(last_error(), disk_full);
    }
    EXPECT_EQ(get_file_info(path)->size, 7);
    EXPECT_EQ(get_file_info(elsewhere.path("too big"))->size, small_volume::size * 2);
    EXPECT_FALSE(get_file_info(volume.path("b.bin")));

    EXPECT_TRUE(move_file(elsewhere.path("other"), path, if_exists::replace)) << last_error();
    EXPECT_EQ(get_file_info(path)->size, 5);
    EXPECT_FALSE(get_file_info(elsewhere.path("other")));
    // Only files are copied from volume to volume. A folder is refused instead.
    EXPECT_FALSE(move_file(elsewhere.path(), volume.path("folder")));
    EXPECT_EQ(last_error(), not_same_device);
}

TEST_P(small_volume_files, stay_when_they_are_moved_to_where_they_are) {
    namespace fs = std::filesystem;
    for (const char* name : {"one", "other"}) fs::create_directory(volume.native() / name);
    std::ofstream(volume.native() / "one/a.bin") << "content";
    const fs::path one = volume.native() / "one", other = volume.native() / "other";
    // Both folders now show the same file, yet Linux refuses to rename between two mounts even of
    // one file system. A move that then copied the file onto itself and deleted the source would
    // destroy it.
    ASSERT_EQ(mount(one.c_str(), other.c_str(), nullptr, MS_BIND, nullptr), 0);
    EXPECT_TRUE(move_file(volume.path("one\\a.bin"), volume.path("other\\a.bin"), if_exists::replace));
    // The name differs only in case. This move fails, and the file must still have its content.
    EXPECT_FALSE(move_file(volume.path("one\\a.bin"), volume.path("other\\A.bin"), if_exists::replace));
    EXPECT_EQ(get_file_info(volume.path("one\\a.bin"))->size, 7);
}

TEST_P(small_volume_files, are_not_lost_when_others_save_or_move_them_meanwhile) {
    namespace fs = std::filesystem;
    const fs::path old = elsewhere.native() / "a.bin", moved = volume.native() / "a.bin";
    const auto move = [&] { move_file(elsewhere.path("a.bin"), path, if_exists::replace); };
    // Two threads move the same file at once. The later one must not remove what the earlier one
    // has put in place, so after both the file is at its new path and only there.
    for (int round = 0; round < 10; ++round) {
        elsewhere.write("a.bin", std::string(1 << 20, 'x'));
        std::thread other(move);
        move();
        other.join();
        EXPECT_FALSE(fs::exists(old));
        ASSERT_TRUE(fs::exists(moved));
        fs::remove(moved);
    }

    for (int round = 0; round < 100; ++round) { // and between processes
        elsewhere.write("a.bin", "x");
        const pid_t other = fork();
        // Both processes run this line, as the fork comes just before it. The child then leaves
        // with _exit, so its copies of the volume and the scratch folder are not destroyed while
        // the parent still uses them.
        move();
        if (other == 0) _exit(0);
        waitpid(other, nullptr, 0);
        // Unlike between threads, the file may also still be at its old place here. What must not
        // happen is that it is at neither.
        ASSERT_TRUE(fs::exists(old) || fs::exists(moved)) << round;
        fs::remove(old);
        fs::remove(moved);
    }

    // An editor saves during the copy, or when the copy has its name and the source is about to be deleted.
    for (int round = 0; round < 20; ++round) {
        // In round 0 the editor waits for a name with '~', which the copy has while it is being
        // written, and 3 MiB make that last long enough to be seen. In the other rounds it waits
        // for "a.bin" itself, which appears just before the source is deleted.
        const char awaited = round == 0 ? '~' : 'a';
        elsewhere.write("a.bin", std::string(round == 0 ? 3 << 20 : 1, 'x'));
        elsewhere.write("new", "new");
        std::atomic<bool> ended = false;
        std::thread editor([&] {
            const auto is_awaited = [&](const std::string& name) { return name.starts_with(awaited); };
            while (!ended && std::ranges::none_of(names_on_disk(volume.native()), is_awaited)) {
            }
            fs::rename(elsewhere.native() / "new", old);
        });
        move();
        // If the move ended before the editor saw the name, this releases it from its loop. It
        // renames its file in either case, so "new" has to be at the old path in every round.
        ended = true;
        editor.join();
        ASSERT_EQ(content_on_disk(old), "new") << round;
        // Nothing but the saved file may remain, so a move that sets the source aside under
        // another name has to clean up after itself.
        ASSERT_THAT(names_on_disk(elsewhere.native()), testing::ElementsAre("a.bin"));
        fs::remove(moved);
    }
}

TEST_P(small_volume_files, stay_while_another_program_may_still_write_to_them) {
    elsewhere.write("a.bin", "content");
    // The stream keeps the file open for writing. If it were moved now, text written later would
    // go to the deleted source and be lost, so the move has to wait until the stream is closed.
    std::ofstream program(elsewhere.native() / "a.bin", std::ios::app);
    EXPECT_FALSE(move_file(elsewhere.path("a.bin"), path));
    EXPECT_EQ(last_error(), sharing_violation);
    EXPECT_THAT(names_on_disk(volume.native()), testing::Not(testing::Contains("a.bin")));
    program << ", and more" << std::flush;
    program.close();
    EXPECT_TRUE(move_file(elsewhere.path("a.bin"), path));
    EXPECT_EQ(content_on_disk(volume.native() / "a.bin"), "content, and more");
}

TEST_P(small_volume_files, arrive_as_links_when_they_were_links) {
    namespace fs = std::filesystem;
    elsewhere.write("file", "content");
    // One link is relative, one absolute and one leads nowhere. Each has to arrive with its text
    // unchanged, even if it then leads nowhere on the new volume.
    const std::pair<const char*, std::string> links[] = {
        {"to file", "file"}, {"to folder", elsewhere.native()}, {"to nothing", "nothing"}};
    for (const auto& [link, target] : links) {
        fs::create_symlink(target, elsewhere.native() / link);
        EXPECT_TRUE(move_file(elsewhere.path(link), path, if_exists::replace)) << link << last_error();
        EXPECT_EQ(fs::read_symlink(volume.native() / "a.bin"), target);
        EXPECT_FALSE(fs::is_symlink(elsewhere.native() / link)) << link;
    }
    fs::create_symlink("file", elsewhere.native() / "another");
    EXPECT_FALSE(move_file(elsewhere.path("another"), path));
    EXPECT_EQ(last_error(), already_exists);
    EXPECT_TRUE(fs::is_symlink(elsewhere.native() / "another"));
    // Moving the links must not have moved or deleted the file they lead to.
    EXPECT_TRUE(get_file_info(elsewhere.path("file")));
}

TEST(volumes_of_all_kinds, tell_whether_a_file_can_grow_without_growing_it) {
    for (const std::string type : {"tmpfs", "ext4", "exfat", "ntfs"}) {
        const small_volume volume(type);
        if (!volume) GTEST_SKIP() << "mounting " << type << " is not possible here";
        const unique_handle file =
            open_file(volume.path("a.bin"), {.access = access_write, .disposition = create_new});
        EXPECT_TRUE(reserve(file.get(), small_volume::size / 2)) << type << last_error();
        EXPECT_FALSE(reserve(file.get(), small_volume::size * 2)) << type;
        EXPECT_EQ(last_error(), disk_full) << type;
        // The size is still 0 after a successful and a failed reservation, so reserving never
        // shows in the file itself.
        EXPECT_EQ(get_file_info(file.get())->size, 0) << type;
    }
}

// The driver fills it with zeros, and has a single thread.
TEST(a_stick, serves_others_while_a_large_file_grows) {
    constexpr std::uint64_t size = 32 << 20;
    const small_volume stick("exfat", 2 * size);
    if (!stick) GTEST_SKIP() << "mounting exFAT is not possible here";
    const unique_handle file =
        open_file(stick.path("a.bin"), {.access = access_write, .disposition = create_new});
    bool is_seen_growing = false;
    // The file may be full before this thread looks at it even once, so growing is tried up to 50
    // times, each time from size 0.
    for (int tries = 0; tries < 50 && !is_seen_growing; ++tries) {
        ASSERT_TRUE(resize(file.get(), 0));
        std::atomic<bool> has_grown = false;
        // The thread is joined at the end of each try, so the next one cannot shrink the file
        // while it still grows.
        const std::jthread grower([&] {
            EXPECT_TRUE(resize(file.get(), size));
            has_grown = true;
        });
        while (!has_grown) {
            // Were the file grown by one long request, a driver with a single thread would answer
            // this question only after it, with 0 or the full size. A size in between shows that
            // the work is split and others get their turn.
            const std::uint64_t now = std::filesystem::file_size(stick.native() / "a.bin");
            is_seen_growing |= 0 < now && now < size;
        }
    }
    EXPECT_TRUE(is_seen_growing);
}

TEST(unlimited_volume, lets_files_grow_though_it_reports_no_free_space) {
    const small_volume volume("ramfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    const unique_handle file =
        open_file(volume.path("a.bin"), {.access = access_write, .disposition = create_new});
    EXPECT_TRUE(resize(file.get(), 5)) << last_error();
    // The write begins behind the end at 5 and grows the file to 14 bytes, so this way of growing
    // must not trust the reported free space either.
    EXPECT_TRUE(write_at(file.get(), 10, "tail", 4)) << last_error();
}

// The tests are named after the file system, as in "show_a_full_disk_when_they_grow/ext4".
INSTANTIATE_TEST_SUITE_P(, small_volume_files, testing::Values("tmpfs", "ext4"),
                         [](const auto& info) { return info.param; });

} // namespace
