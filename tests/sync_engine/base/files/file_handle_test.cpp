/*
 * Opens files in a scratch folder with one flag combination after another and compares what a
 * caller learns: whether a handle came back, the error code and whether a new file was made. A
 * second test works on one file through its handle, at explicit offsets. The rows of the first
 * test share one folder and run from top to bottom, so some rely on what earlier ones created or
 * emptied.
 */
#include "sync_engine/base/files/file_handle.h"

#include "support/enforced_permissions.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

namespace halvesta::file_util {
namespace {

TEST(file_handle, reports_the_result_of_opening) {
    const scratch_folder scratch;
    scratch.write("existing", "12345");
    scratch.write("closed");
    scratch.write("open in use");
    std::filesystem::permissions(scratch.native() / "closed", std::filesystem::perms::none);
    const enforced_permissions rights;
    // Stays open until the test ends, because its deny_read is what makes the later attempt on
    // this name report open_in_use.
    const auto in_use = open_file(file_path::from_utf8(scratch.path("open in use")),
                                  open_if_exists | access_read | deny_read);
    ASSERT_TRUE(in_use);

    enum made { no, yes, not_reported };
    // The order of the rows matters: "existing" keeps its 5 bytes until the row with
    // create_or_replace empties it, and "new" is created by one row and removed again by the last.
    const struct {
        const char* name;
        std::uint32_t flags;
        std::int32_t error;
        made created;
        std::int64_t size; // afterwards; -1 when there must be no file
    } cases[] = {
        {"existing", open_if_exists | access_read, open_ok, not_reported, 5},
        {"missing", open_if_exists | access_read, open_not_found, not_reported, -1},
        {"missing\\file", open_if_exists | access_read, open_failed, not_reported, -1},
        {"closed", open_if_exists | access_read, open_access_denied, not_reported, 0},
        {"open in use", open_if_exists | access_read, open_in_use, not_reported, 0},
        {"existing", open_or_create | access_write, open_ok, no, 5},
        {"new", open_or_create | access_write, open_ok, yes, 0},
        {"existing", create_if_absent | access_write, open_exists, not_reported, 5},
        {"new too", create_if_absent | access_write, open_ok, yes, 0},
        {"missing", truncate_existing | create_or_replace | access_write, open_not_found, not_reported, -1},
        {"existing", open_if_exists | create_or_replace | access_write, open_ok, yes, 0},
        {"new", open_if_exists | access_write | delete_when_closed, open_ok, not_reported, -1},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.name << ' ' << std::hex << each.flags);
        const file_path path = file_path::from_utf8(scratch.path(each.name));
        // Starts as the opposite of a reported answer, true for no and false for yes, so a call
        // that does not write it fails the check.
        bool created = each.created == no;
        std::int32_t error = 7;
        // The handle is a temporary that closes with this statement, so delete_when_closed has
        // taken effect before the size is read below.
        EXPECT_EQ(static_cast<bool>(open_file(path, each.flags, &created, &error)), each.error == open_ok);
        EXPECT_EQ(error, each.error);
        EXPECT_EQ(created, each.created == yes);
        std::uint64_t size = 0;
        EXPECT_EQ(get_file_size(path, size) ? static_cast<std::int64_t>(size) : -1, each.size);
    }

    // Access flags alone do not say how to open. Such a call fails without touching the error
    // code.
    std::int32_t error = 7;
    EXPECT_FALSE(open_file(file_path::from_utf8(scratch.path("existing")), access_read, nullptr, &error));
    EXPECT_EQ(error, 7);
}

TEST(file_handle, reads_and_writes_anywhere) {
    const scratch_folder scratch;
    const scoped_handle file =
        open_file(file_path::from_utf8(scratch.path("file")), open_or_create | access_read | access_write);
    char buffer[8]{};
    // Writing at 3 in an empty file leaves three zero bytes in front, 6 bytes in all. Reading 8
    // from offset 2 therefore gets the remaining 4, and reading at or past 6 gets 0, which is no
    // failure.
    EXPECT_EQ(write_file_at(file.get(), 3, "abc", 3), 3);
    EXPECT_EQ(read_file_at(file.get(), 2, buffer, sizeof buffer), 4);
    EXPECT_EQ(std::string_view(buffer, 4), std::string_view("\0abc", 4));
    EXPECT_EQ(read_file_at(file.get(), 6, buffer, sizeof buffer), 0);
    EXPECT_EQ(read_file_at(file.get(), 600, buffer, sizeof buffer), 0);
    EXPECT_TRUE(set_file_length(file.get(), 4));
    EXPECT_TRUE(flush_file(file.get()));
    // Has to follow the writes and the change of length, which would set a new modification time.
    EXPECT_TRUE(set_handle_times(file.get(), unix_epoch_time(), unix_epoch_time() + 7));

    file_info info;
    EXPECT_TRUE(get_file_info_by_handle(file.get(), info));
    EXPECT_EQ(info.size, 4);
    EXPECT_FALSE(info.is_directory);
    EXPECT_EQ(info.last_accessed, unix_epoch_time());
    EXPECT_EQ(info.last_modified, unix_epoch_time() + 7);

    EXPECT_EQ(read_file_at(platform::handle::none, 0, buffer, 1), -1);
    EXPECT_EQ(write_file_at(platform::handle::none, 0, buffer, 1), -1);
    EXPECT_FALSE(get_file_info_by_handle(platform::handle::none, info));
    EXPECT_FALSE(close_file(platform::handle::none));
}

} // namespace
} // namespace halvesta::file_util
