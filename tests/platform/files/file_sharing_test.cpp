/*
 * Opens one file twice with various access and share modes and checks when the second open, a
 * deletion or a move is refused. The first open is made either in this process or in a forked
 * child, because the two give different results. The last test lets threads compete for one name
 * and counts how many are inside at once.
 */
#include "platform/error.h"
#include "platform/files/file.h"
#include "support/scratch_folder.h"

#include <atomic>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <vector>

namespace {

using namespace platform;

constexpr std::uint32_t access_both = access_read | access_write;

// Keeps a file open in another process, which is killed with this object.
class other_process {
public:
    // Returns after the child has reported the result of its open, so the file is already held
    // when the test goes on.
    other_process(const std::string& path, const open_options& how) {
        int ready[2];
        if (pipe(ready) != 0) std::abort();
        child_ = fork();
        if (child_ == 0) {
            const unique_handle file = open_file(path, how);
            const char opened = static_cast<bool>(file);
            // The byte wakes the parent. The child then sleeps with the file open until it is
            // killed.
            if (write(ready[1], &opened, 1) == 1) pause();
            // Skips the exit handlers and static destructors copied from the test program, which
            // belong to the parent.
            _exit(1);
        }
        char opened = false;
        // Blocks until the child has written. A constructor cannot use the ASSERT macros, as they
        // return a value.
        EXPECT_EQ(read(ready[0], &opened, 1), 1);
        EXPECT_TRUE(opened);
        ::close(ready[0]);
        ::close(ready[1]);
    }
    ~other_process() {
        kill(child_, SIGKILL);
        // Waiting makes sure that the kernel has closed the child's file before the next open, and
        // leaves no zombie.
        waitpid(child_, nullptr, 0);
    }

private:
    pid_t child_;
};

struct share_case {
    open_options first, second;
    bool together;
    // Between processes less is enforced: in this table a pair is refused only if both write and
    // at least one does not share writing.
    bool together_between_processes;
};

// Within the process, each side must share what the other one accesses. For example, access_both
// with share_read and a reader with share_read fail, as the reader does not share the writing.
// Access to attributes or none at all conflicts with nothing, even with share_none.
const share_case share_cases[] = {
    {{access_read, share_read}, {access_read, share_read}, true, true},
    {{access_read, share_none}, {access_read, share_all}, false, true},
    {{access_read, share_all}, {access_read, share_none}, false, true},
    {{access_read, share_read}, {access_write, share_all}, false, true},
    {{access_both, share_read}, {access_read, share_read | share_write}, true, true},
    {{access_both, share_read}, {access_read, share_read}, false, true},
    {{access_both, share_read}, {access_both, share_read}, false, false},
    {{access_both, share_read}, {access_write, share_all}, false, false},
    {{access_write, share_all}, {access_write, share_read}, false, false},
    {{access_write, share_all}, {access_write, share_all}, true, true},
    {{access_both, share_none}, {access_write_attributes, share_none}, true, true},
    {{access_both, share_none}, {0, share_none}, true, true},
};

TEST(file_sharing, holds_in_this_process_and_between_processes) {
    const scratch_folder folder;
    folder.write("a.txt", "old");
    const std::string path = folder.path("a.txt");
    for (const share_case& c : share_cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.first.access << '/' << c.first.share << " and "
                                        << c.second.access << '/' << c.second.share);
        {
            const unique_handle first = open_file(path, c.first);
            ASSERT_TRUE(first);
            // The second handle is a temporary and is closed at the end of this statement.
            EXPECT_EQ(static_cast<bool>(open_file(path, c.second)), c.together);
            EXPECT_EQ(last_error(), c.together ? no_error : sharing_violation);
        }
        {
            const other_process first(path, c.first);
            EXPECT_EQ(static_cast<bool>(open_file(path, c.second)), c.together_between_processes);
            EXPECT_EQ(last_error(), c.together_between_processes ? no_error : sharing_violation);
        }
        // Would be refused in this process if the first open had left a record behind.
        EXPECT_TRUE(open_file(path, {access_both, share_none})) << "the first one is gone";
    }
}

TEST(file_sharing, leaves_a_file_alone_that_it_may_not_open) {
    const scratch_folder folder;
    folder.write("a.txt", "old");
    const std::string path = folder.path("a.txt");
    // create_always empties an existing file, so sharing has to be checked before that. A size of
    // 3 at the end means "old" is still there.
    const open_options overwriting{access_write, share_all, create_always};
    {
        const unique_handle first = open_file(path, {access_read, share_read});
        EXPECT_FALSE(open_file(path, overwriting));
    }
    {
        const other_process first(path, {access_write, share_read});
        EXPECT_FALSE(open_file(path, overwriting));
    }
    EXPECT_EQ(get_file_info(path)->size, 3);
}

TEST(file_sharing, covers_deleting_and_moving) {
    const scratch_folder folder;
    const std::string path = folder.path("a.txt"), other = folder.path("b.txt");
    // Tries path as the file to delete, to move and to be replaced. All three are refused, so both
    // files remain and it can be called again.
    const auto refuses = [&](const std::string& what) {
        SCOPED_TRACE(what);
        EXPECT_FALSE(delete_file(path));
        EXPECT_EQ(last_error(), sharing_violation);
        EXPECT_FALSE(move_file(path, folder.path("c.txt")));
        EXPECT_EQ(last_error(), sharing_violation);
        EXPECT_FALSE(move_file(other, path, if_exists::replace));
        EXPECT_EQ(last_error(), sharing_violation);
    };
    folder.write("a.txt");
    folder.write("b.txt");
    {
        // Shares everything but deletion, which is what deleting, moving and replacing need.
        const unique_handle reader = open_file(path, {access_read, share_read | share_write});
        refuses("open in this process");
    }
    {
        const other_process writer(path, {access_write, share_read});
        refuses("open in another process");
        rlimit before;
        ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
        // With a limit of 0 no new descriptor can be opened, while open ones keep working. The
        // hard limit stays, so that the old value can be restored.
        const rlimit none{0, before.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
        // If it cannot be found out whether others use the file, it must stay.
        EXPECT_FALSE(delete_file(path)) << "without a descriptor to find out";
        EXPECT_EQ(last_error(), too_many_open_files);
        setrlimit(RLIMIT_NOFILE, &before);
    }
    const unique_handle writer = open_file(path, {access_write, share_read | share_delete});
    EXPECT_TRUE(move_file(path, folder.path("c.txt"))) << last_error();
    // The handle is still open: its sharing goes with the file to the new name.
    EXPECT_TRUE(delete_file(folder.path("c.txt"))) << last_error();
}

// For the thread sanitizer, too: many threads contend for one name that is created and deleted.
TEST(file_sharing, lets_one_writer_in_at_a_time) {
    const scratch_folder folder;
    const std::string path = folder.path("a.txt");
    std::atomic<int> inside = 0, served = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 6; ++i)
        threads.emplace_back([&] {
            while (served < 500) {
                // Does not share writing, so a second writer is refused. It shares deletion, so
                // its holder can delete the file below, and open_always creates it again.
                const unique_handle file = open_file(path, {access_write, share_delete, open_always});
                if (!file) {
                    EXPECT_EQ(last_error(), sharing_violation);
                    continue;
                }
                EXPECT_EQ(++inside, 1);
                EXPECT_TRUE(write_at(file.get(), 0, "x", 1));
                // Must come before the handle closes at the end of the loop; otherwise the next
                // thread could get in and count 2.
                --inside;
                // Each third success deletes the file while it is open: 1 and 2 leave a remainder
                // and skip the call, 3 does not. The count can pass 500 slightly, as threads
                // already inside the loop finish their round.
                EXPECT_TRUE(++served % 3 || delete_file(path)) << last_error();
            }
        });
    for (std::thread& thread : threads) thread.join();
}

} // namespace
