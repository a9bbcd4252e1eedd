/*
 * Checks what access a file or folder ends up with, as the mode, group and access control lists
 * that the system reports. Where possible the expected value is not written down but taken from a
 * second file that the system or a copy has produced. The umask belongs to the whole process, so
 * tests that change it set it back. Some tests need root to give files away, or a mount, and are
 * skipped without it.
 */
#include "platform/files/access.h"

#include "platform/error.h"
#include "platform/files/file.h"
#include "support/enforced_permissions.h"
#include "support/small_volume.h"

#include <acl/libacl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <tuple>

namespace platform {
namespace {

mode_t mode_of(const std::filesystem::path& file) {
    struct stat status{};
    stat(file.c_str(), &status);
    // Keeps the set-user-ID, set-group-ID and sticky bits along with the nine for reading, writing
    // and executing. A missing file gives 0, because the structure starts out empty.
    return status.st_mode & 07777;
}

TEST(access, is_inherited_by_what_is_created_later) {
    const scratch_folder folder;
    std::filesystem::create_directory(folder.native() / "shared");
    std::filesystem::permissions(folder.native() / "shared", std::filesystem::perms::owner_all);
    ASSERT_TRUE(grant_full_access(folder.path("shared")));
    EXPECT_EQ(mode_of(folder.native() / "shared"), 0777);

    // This umask would normally give 0700 and 0600. The results 0777 and 0666 show that the shared
    // folder's default list takes its place and passes on to new subfolders too.
    const mode_t mask = umask(077);
    folder.write("shared/folder/file");
    folder.write("file");
    umask(mask);
    EXPECT_EQ(mode_of(folder.native() / "shared/folder"), 0777);
    EXPECT_EQ(mode_of(folder.native() / "shared/folder/file"), 0666);

    // Outside the shared folder the umask still counts: 0666 without 077 is 0600.
    EXPECT_EQ(mode_of(folder.native() / "file"), 0600);
    EXPECT_TRUE(grant_full_access(folder.path("file")));
    EXPECT_EQ(mode_of(folder.native() / "file"), 0777);

    EXPECT_FALSE(grant_full_access(folder.path("missing")));
    EXPECT_EQ(last_error(), file_not_found);
}

// Another user of the computer, and a group that this process is no member of.
const gid_t others_group = getgid() + 1;
// With such a list, the group digit of the mode shows the mask, not the group's rights. The mode
// reads 0740 although the group has no access; the 4 is there for user 4711.
const std::string shared_with_another = "u::rwx,g::-,u:4711:r,m::r,o::-";

void set_list(const std::filesystem::path& file, const std::string& text, acl_type_t type = ACL_TYPE_ACCESS) {
    const acl_t list = acl_from_text(text.c_str());
    EXPECT_EQ(acl_set_file(file.c_str(), type, list), 0) << file;
    acl_free(list);
}

// Returns the group and the list of a file or folder, and the list that a folder passes on.
std::string access_of(const std::filesystem::path& file) {
    struct stat status{};
    EXPECT_EQ(stat(file.c_str(), &status), 0) << file;
    std::string text = std::to_string(status.st_gid) + (status.st_mode & S_ISGID ? " setgid" : "");
    for (const acl_type_t type : {ACL_TYPE_ACCESS, ACL_TYPE_DEFAULT}) {
        // Only folders have a default list, and asking for that of another file is an error.
        if (type == ACL_TYPE_DEFAULT && !S_ISDIR(status.st_mode)) continue;
        const acl_t list = acl_get_file(file.c_str(), type);
        char* const entries = acl_to_any_text(list, nullptr, ',', TEXT_ABBREVIATE);
        // An empty list adds just the space. That is why one expected text below ends with a
        // space.
        text += std::string(" ") + entries;
        acl_free(entries);
        acl_free(list);
    }
    return text;
}

TEST(access, can_be_that_of_another_file) {
    const scratch_folder folder;
    folder.write("old");
    folder.write("new");
    const std::filesystem::path old = folder.native() / "old", made = folder.native() / "new";
    set_list(old, shared_with_another);
    // On a file with a list, chmod sets the mask from the group digit. The mask is now r-x, and
    // the set-user-ID bit is on.
    ASSERT_EQ(chmod(old.c_str(), 04751), 0);
    EXPECT_TRUE(copy_permissions(folder.path("old"), folder.path("new")));
    EXPECT_EQ(access_of(made), access_of(old));
    EXPECT_EQ(mode_of(made), 0751) << "a new content must not run as the file's owner";

    // Changes the copy and goes the other way, so that a file which already has a list gets a
    // different one.
    ASSERT_EQ(chmod(made.c_str(), 0640), 0);
    EXPECT_TRUE(copy_permissions(folder.path("new"), folder.path("old")));
    EXPECT_EQ(access_of(old), access_of(made));

    EXPECT_FALSE(copy_permissions(folder.path("missing"), folder.path("new")));
    EXPECT_EQ(last_error(), file_not_found);
}

TEST(access, can_be_that_of_another_folder) {
    const scratch_folder folder;
    for (const char* name : {"old", "new"}) std::filesystem::create_directory(folder.native() / name);
    const std::filesystem::path old = folder.native() / "old", made = folder.native() / "new";
    set_list(old, shared_with_another);
    set_list(old, shared_with_another, ACL_TYPE_DEFAULT);
    // Adds the set-group-ID bit, which makes new files take the folder's group and so has to be
    // copied as well.
    ASSERT_EQ(chmod(old.c_str(), 02750), 0);
    EXPECT_TRUE(copy_permissions(folder.path("old"), folder.path("new")));
    EXPECT_EQ(access_of(made), access_of(old));
    EXPECT_TRUE(restrict_to_owner(folder.path("new")));
    // User 4711 stays in the list, but the empty mask leaves that entry without effect. The
    // set-group-ID bit and the default list are gone.
    EXPECT_EQ(access_of(made), std::to_string(getgid()) + " u::rwx,u:4711:r--,g::---,m::---,o::--- ");
    // Copying must also take away: the old folder still has a default list and a set-group-ID bit
    // that the new one lacks.
    EXPECT_TRUE(copy_permissions(folder.path("new"), folder.path("old")));
    EXPECT_EQ(access_of(old), access_of(made));
}

// Such a folder may have a list for what will be created in it.
TEST(access, to_a_closed_folder_is_passed_on_to_nobody) {
    const scratch_folder folder;
    const std::filesystem::path closed = folder.native() / "closed";
    std::filesystem::create_directory(closed);
    std::filesystem::permissions(closed, std::filesystem::perms::owner_all);
    // The folder's own mode lets nobody else in, but this list would still give user 4711 an entry
    // in each new file. Closing the folder has to remove it.
    set_list(closed, shared_with_another, ACL_TYPE_DEFAULT);
    EXPECT_TRUE(close_own_folder(folder.path("closed")));
    folder.write("closed/file");
    EXPECT_EQ(access_of(closed / "file").find("4711"), std::string::npos);
}

TEST(access, to_another_user_s_folder_is_not_closed) {
    const scratch_folder folder;
    const std::string other = folder.path("other");
    std::filesystem::create_directory(folder.native() / "other");
    if (chown((folder.native() / "other").c_str(), 4711, -1) != 0)
        GTEST_SKIP() << "giving files to others needs root";
    // The owner decides, not whether the system would permit the change: a process that could give
    // the folder away has root's rights here. Marking the path as the user's own must not help
    // either.
    for (const path_argument& path :
         {path_argument(other), path_argument(other, folder.path().size(), owned_by::user)}) {
        EXPECT_FALSE(is_own_folder(path));
        EXPECT_FALSE(close_own_folder(path));
        EXPECT_EQ(last_error(), access_denied);
    }
}

// The group's place is taken by one that the file was not shared with.
TEST(access, is_never_that_of_another_group) {
    const scratch_folder folder;
    folder.write("old");
    folder.write("new");
    const std::filesystem::path old = folder.native() / "old", made = folder.native() / "new";
    if (chown(old.c_str(), -1, others_group) != 0) GTEST_SKIP() << "giving files to other groups needs root";
    ASSERT_EQ(chmod(old.c_str(), 0664), 0);
    EXPECT_TRUE(copy_permissions(folder.path("old"), folder.path("new")));
    EXPECT_EQ(access_of(made), access_of(old));
    // Undoes the group that the first copy has set, while the process still has the right to do
    // so.
    ASSERT_EQ(chown(made.c_str(), -1, getgid()), 0);
    const enforced_permissions as_user;
    EXPECT_TRUE(copy_permissions(folder.path("old"), folder.path("new")));
    // The group could not be taken over, so the file's present group gets no more than everybody
    // has: from 0664 the group's 6 falls to 4.
    EXPECT_EQ(mode_of(made), 0644);
}

// As on a volume that is mounted for all users, where everything is root's.
TEST(access, that_a_file_has_already_need_not_be_set) {
    const scratch_folder folder;
    for (const char* name : {"old", "new"}) {
        folder.write(name);
        // The number serves as a user here, and -1 leaves the group alone. The process then owns
        // neither file and could not change the mode, but both already have the same access, so
        // copying must succeed.
        if (chown((folder.native() / name).c_str(), others_group, -1) != 0) GTEST_SKIP() << "needs root";
    }
    const enforced_permissions as_user;
    EXPECT_TRUE(copy_permissions(folder.path("old"), folder.path("new")));
}

TEST(access, of_a_list_goes_to_nobody_where_it_cannot_be_kept) {
    const small_volume volume("ramfs");
    const scratch_folder folder;
    folder.write("old");
    set_list(folder.native() / "old", shared_with_another);
    EXPECT_TRUE(copy_file(folder.path("old"), folder.path("copy")));
    // The old file's mode reads 0740, where the 4 is the mask for user 4711. Taking over the
    // digits without the list would let the group read, so the group's own empty entry counts and
    // the result is 0700.
    EXPECT_EQ(mode_of(folder.native() / "copy"), 0700);
    // Stands after the first check because copying within the scratch folder needs no mount.
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    std::ofstream(volume.native() / "new") << "new";
    EXPECT_TRUE(copy_permissions(folder.path("old"), volume.path("new")));
    EXPECT_TRUE(move_file(folder.path("old"), volume.path("moved")));
    for (const char* name : {"new", "moved"}) EXPECT_EQ(mode_of(volume.native() / name), 0700) << name;
}

TEST(access, can_be_reset_to_that_of_a_copy) {
    const scratch_folder folder;
    const mode_t mask = umask(027);
    // The modes cover a set-user-ID bit, a group with fewer rights than others, and an ordinary
    // file. The copy made under the same umask shows what a reset has to give.
    for (const mode_t mode : {04775, 0606, 0640}) {
        folder.write("file");
        const std::filesystem::path file = folder.native() / "file";
        set_list(file, shared_with_another);
        std::ignore = chown(file.c_str(), -1, others_group); // only root can
        ASSERT_EQ(chmod(file.c_str(), mode), 0);
        ASSERT_TRUE(copy_file(folder.path("file"), folder.path("copy"), if_exists::replace));
        EXPECT_TRUE(reset_permissions(folder.path("file")));
        EXPECT_EQ(access_of(file), access_of(folder.native() / "copy"));
        EXPECT_EQ(mode_of(file), mode_of(folder.native() / "copy"));
    }
    umask(mask);
    // Just the file and its copy remain, so the resets have left no temporary file behind.
    EXPECT_EQ(names_on_disk(folder.native()).size(), 2);
    std::filesystem::create_hard_link(folder.native() / "copy", folder.native() / "the user's own");
    // A file with a second hard link is refused. Putting a new file in its place would part the
    // two names.
    EXPECT_FALSE(reset_permissions(folder.path("copy")));
    EXPECT_FALSE(reset_permissions(folder.path("missing")));
    EXPECT_EQ(last_error(), file_not_found);
}

TEST(access, can_be_that_of_a_file_that_was_created_in_the_folder) {
    const scratch_folder folder;
    const auto create = [&](const std::string& name, mode_t mode) {
        ::close(::open((folder.native() / name).c_str(), O_CREAT | O_EXCL | O_CLOEXEC, mode));
        return folder.native() / name;
    };
    const mode_t mask = umask(027);
    int folders = 0;
    // The three folders have no default list, one with the basic entries only, and one with a
    // named user and a mask.
    for (const std::string list : {"", "u::rwx,g::rwx,o::r", "u::rwx,g::-,u:4711:rwx,m::rwx,o::-"}) {
        for (const mode_t setgid : {0, S_ISGID}) {
            const std::string shared = "folder" + std::to_string(++folders);
            std::filesystem::create_directory(folder.native() / shared);
            if (!list.empty()) set_list(folder.native() / shared, list, ACL_TYPE_DEFAULT);
            std::ignore = chown((folder.native() / shared).c_str(), -1, others_group); // only root can
            EXPECT_EQ(chmod((folder.native() / shared).c_str(), 0770 | setgid), 0);
            for (const mode_t mode : {0666, 0755, 0600}) {
                // The first file shows what the system gives in the shared folder. The second is
                // created outside and must be brought to the same state. The requested mode
                // matters: under the second list 0666 becomes 0664, while 0600 stays 0600. Without
                // a list the umask would turn 0666 into 0640.
                const auto there = create(shared + "/file", mode), elsewhere = create("file", mode);
                EXPECT_TRUE(inherit_permissions(folder.path(shared), folder.path("file"), mode));
                EXPECT_EQ(access_of(elsewhere), access_of(there)) << list << ' ' << std::oct << setgid + mode;
                // The next round creates the same names with O_EXCL, which fails if they still
                // exist.
                for (const auto& file : {there, elsewhere}) std::filesystem::remove(file);
            }
        }
    }
    umask(mask);
}

} // namespace
} // namespace platform
