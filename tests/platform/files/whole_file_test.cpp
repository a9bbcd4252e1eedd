#include "platform/files/whole_file.h"

#include "platform/error.h"
#include "platform/settings/profile.h"
#include "support/scratch_folder.h"
#include "support/small_volume.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

namespace {

using namespace platform;

TEST(whole_file, replaces_a_file_and_leaves_nothing_else) {
    const scratch_folder folder;
    const std::string path = folder.path("a.dat"), content("long \0 content", 14);
    EXPECT_FALSE(read_whole_file(path));
    EXPECT_EQ(last_error(), file_not_found);
    EXPECT_TRUE(write_whole_file(path, content));
    EXPECT_EQ(read_whole_file(path), content);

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
    EXPECT_FALSE(write_whole_file(volume.path("a.dat"), std::string(small_volume::size, 'x')));
    EXPECT_EQ(last_error(), disk_full);
    EXPECT_EQ(read_whole_file(volume.path("a.dat")), "content");
    EXPECT_THAT(names_on_disk(volume.native()), testing::ElementsAre("a.dat"));
}

} // namespace
