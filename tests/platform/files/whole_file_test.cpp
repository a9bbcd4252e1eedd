/*
 * Checks that files are read and written as a whole, so that a reader finds either the old content
 * or the new and a failed write changes nothing. New content goes through a temporary file beside
 * the target, "~a.dat.tmp" for "a.dat", and many checks list the folder to show that none is left.
 * The later tests keep a handle from create_whole_file open and pass it to replace_whole_file,
 * which has to keep the file claimed against other threads and processes throughout.
 */
#include "platform/files/whole_file.h"

#include "platform/error.h"
#include "platform/files/file.h"
#include "platform/settings/profile.h"
#include "support/scratch_folder.h"
#include "support/small_volume.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>

namespace {

using namespace platform;

TEST(whole_file, replaces_a_file_and_leaves_nothing_else) {
    const scratch_folder folder;
    // The length is given because the content has a zero byte in the middle, which would otherwise
    // end the string after 5 of its 14 characters.
    const std::string path = folder.path("a.dat"), content("long \0 content", 14);
    EXPECT_FALSE(read_whole_file(path));
    EXPECT_EQ(last_error(), file_not_found);
    EXPECT_TRUE(write_whole_file(path, content));
    EXPECT_EQ(read_whole_file(path), content);

    // The leftover is longer than the new content, so its end would show if it were overwritten
    // without being cut. It is also read-only, so an ordinary user cannot simply open it for
    // writing.
    folder.write("~a.dat.tmp", "longer than it, from a process that was killed");
    std::filesystem::permissions(folder.native() / "~a.dat.tmp", std::filesystem::perms::owner_read);
    EXPECT_TRUE(write_whole_file(path, "short"));
    EXPECT_EQ(read_whole_file(path), "short");
    EXPECT_THAT(names_on_disk(folder.native()), testing::ElementsAre("a.dat"));

    EXPECT_FALSE(write_whole_file(folder.path("missing\\a.dat"), content));
    EXPECT_EQ(last_error(), path_not_found);
}

TEST(whole_file, refuses_pipes_and_devices_without_waiting) {
    const scratch_folder folder;
    // Opening a pipe normally blocks until someone opens its other end. Nobody does here, so a
    // call that tried it would hang the test.
    ASSERT_EQ(mkfifo((folder.native() / "pipe").c_str(), 0600), 0);
    std::filesystem::create_symlink("pipe", folder.native() / "link");
    for (const std::string& path : {folder.path("pipe"), folder.path("link")}) {
        EXPECT_FALSE(read_whole_file(path));
        EXPECT_EQ(last_error(), access_denied);
        EXPECT_FALSE(write_whole_file(path, "content"));
        EXPECT_EQ(last_error(), access_denied);
        EXPECT_FALSE(write_profile(path, "section", "key", "value"));
        EXPECT_EQ(last_error(), access_denied);
    }
    EXPECT_TRUE(is_fifo(folder.native() / "pipe"));
    EXPECT_THAT(names_on_disk(folder.native()), testing::UnorderedElementsAre("pipe", "link"));
    EXPECT_FALSE(read_whole_file("Z:\\dev\\null"));
    EXPECT_EQ(last_error(), access_denied);
}

TEST(whole_file, stays_as_it_was_when_the_disk_is_full) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    ASSERT_TRUE(write_whole_file(volume.path("a.dat"), "content"));
    // The content alone is as large as the volume, which also holds the old file. The write fails
    // before anything is replaced, and its temporary file has to be gone too.
    EXPECT_FALSE(write_whole_file(volume.path("a.dat"), std::string(small_volume::size, 'x')));
    EXPECT_EQ(last_error(), disk_full);
    EXPECT_EQ(read_whole_file(volume.path("a.dat")), "content");
    EXPECT_THAT(names_on_disk(volume.native()), testing::ElementsAre("a.dat"));
}

TEST(whole_file, kept_open_is_private_and_leaves_no_temporary_file) {
    const scratch_folder folder;
    const std::string path = folder.path("a.dat");
    const auto permissions = [&] { return std::filesystem::status(folder.native() / "a.dat").permissions(); };
    folder.write("~a.dat.tmp", "from a process that was killed");
    unique_handle file = create_whole_file(path, "the first");
    EXPECT_EQ(read_whole_file(path), "the first");
    EXPECT_EQ(permissions(), std::filesystem::perms{0600});
    // The name differs only in case and counts as the same file, although the disk could hold
    // both.
    EXPECT_FALSE(create_whole_file(folder.path("A.dat"), "another"));
    EXPECT_EQ(last_error(), file_exists);

    // If the temporary file were written through this link, a file named "elsewhere" would appear
    // in the folder.
    std::filesystem::create_symlink("elsewhere", folder.native() / "~a.dat.tmp");
    EXPECT_TRUE(replace_whole_file(file, path, "second"));
    EXPECT_EQ(read_whole_file(path), "second");
    EXPECT_EQ(permissions(), std::filesystem::perms{0600});
    EXPECT_THAT(names_on_disk(folder.native()), testing::ElementsAre("a.dat"));

    file.reset();
    // The first pass deletes the file and a leftover. In the second there is only the leftover,
    // which is removed as well although the call reports that the file was not found.
    for (const bool exists : {true, false}) {
        folder.write("~a.dat.tmp");
        EXPECT_EQ(delete_whole_file(path), exists);
        EXPECT_THAT(names_on_disk(folder.native()), testing::IsEmpty());
    }
    EXPECT_EQ(last_error(), file_not_found);
}

TEST(whole_file, kept_open_survives_a_power_cut) {
    const small_volume volume("ext4");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    for (const std::string last : {"created", "replaced"}) {
        const std::string path = volume.path(last);
        unique_handle file = create_whole_file(path, "created");
        // The file is named after the content it should end with. For "created" the replacement is
        // left out, so that creating is tested by itself.
        ASSERT_TRUE(last == "created" || replace_whole_file(file, path, last));
        // The power is cut while the handle is still open, so nothing that happens on closing can
        // help. The content has to be on the disk when the calls above return.
        ASSERT_TRUE(volume.cut_power());
        file.reset();
        ASSERT_TRUE(volume.remount());
        EXPECT_EQ(read_whole_file(path), last);
    }
}

// Returns true if the file can be read whole, and every way to change it is refused.
bool is_claimed(const std::string& path) {
    // The call to be judged is evaluated as the argument, before this body runs, so last_error is
    // still the one it has set.
    const auto refused = [](bool succeeded) { return !succeeded && last_error() == sharing_violation; };
    return refused(static_cast<bool>(open_file(path, {access_write, share_all}))) &&
           refused(delete_whole_file(path)) && refused(move_file(path, path + ".moved")) &&
           read_whole_file(path) == "content";
}

TEST(whole_file, kept_open_stays_claimed_through_every_replacement) {
    const scratch_folder folder;
    const std::string path = folder.path("a.dat"), done = folder.native() / "done";
    // Waits until the file exists, then tests the claim over and over until "done" appears. A
    // single moment in which the file is missing, changeable or not whole makes it return false.
    const auto stays_claimed = [&] {
        while (!get_file_info(path)) std::this_thread::yield();
        while (access(done.c_str(), F_OK) != 0)
            if (!is_claimed(path)) return false;
        return true;
    };
    const pid_t other_process = fork();
    // A failed expectation in the child would not reach the parent's test result, so the child
    // reports through its exit code.
    if (other_process == 0) _exit(stays_claimed() ? 0 : 1);
    std::thread other_thread([&] { EXPECT_TRUE(stays_claimed()); });

    unique_handle file = create_whole_file(path, "content");
    // Each replacement writes the same text, so the watchers can compare the content at any
    // moment.
    for (int i = 0; i < 200; ++i) EXPECT_TRUE(replace_whole_file(file, path, "content"));
    folder.write("done");
    other_thread.join();
    int status = -1;
    waitpid(other_process, &status, 0);
    EXPECT_EQ(status, 0);
}

} // namespace
