#include "platform/files/access.h"

#include "platform/error.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

namespace platform {
namespace {

mode_t mode_of(const std::filesystem::path& file) {
    struct stat status{};
    stat(file.c_str(), &status);
    return status.st_mode & 0777;
}

TEST(access, is_inherited_by_what_is_created_later) {
    const scratch_folder folder;
    std::filesystem::create_directory(folder.native() / "shared");
    std::filesystem::permissions(folder.native() / "shared", std::filesystem::perms::owner_all);
    ASSERT_TRUE(grant_full_access(folder.path("shared")));
    EXPECT_EQ(mode_of(folder.native() / "shared"), 0777);

    const mode_t mask = umask(077);
    folder.write("shared/folder/file");
    folder.write("file");
    umask(mask);
    EXPECT_EQ(mode_of(folder.native() / "shared/folder"), 0777);
    EXPECT_EQ(mode_of(folder.native() / "shared/folder/file"), 0666);

    EXPECT_EQ(mode_of(folder.native() / "file"), 0600);
    EXPECT_TRUE(grant_full_access(folder.path("file")));
    EXPECT_EQ(mode_of(folder.native() / "file"), 0777);

    EXPECT_FALSE(grant_full_access(folder.path("missing")));
    EXPECT_EQ(last_error(), file_not_found);
}

TEST(access, can_be_that_of_another_file) {
    const scratch_folder folder;
    folder.write("old");
    folder.write("new");
    ASSERT_EQ(chmod((folder.native() / "old").c_str(), 04751), 0);
    EXPECT_TRUE(copy_permissions(folder.path("old"), folder.path("new")));
    struct stat status{};
    stat((folder.native() / "new").c_str(), &status);
    EXPECT_EQ(status.st_mode & 07777, 0751) << "a new content must not run as the file's owner";
    EXPECT_FALSE(copy_permissions(folder.path("missing"), folder.path("new")));
    EXPECT_EQ(last_error(), file_not_found);
}

} // namespace
} // namespace platform
