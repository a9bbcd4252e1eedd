/*
 * Checks that is_open_for_writing finds writers that went past the platform's functions and opened
 * or mapped the file by system calls. The second test asks again and again while a thread opens
 * and closes the file for writing.
 */
#include "platform/files/file.h"
#include "support/scratch_folder.h"

#include <atomic>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>

namespace platform {
namespace {

TEST(file_writers, are_found_whatever_way_they_write) {
    const scratch_folder folder;
    folder.write("a.txt", "content");
    const std::string path = folder.path("a.txt"), native = folder.native() / "a.txt";
    EXPECT_FALSE(is_open_for_writing(path));
    EXPECT_FALSE(is_open_for_writing(folder.path("missing")));

    // Plain descriptors stand for other programs, so the answer cannot come from the library's own
    // records.
    int file = open(native.c_str(), O_RDONLY | O_CLOEXEC);
    EXPECT_FALSE(is_open_for_writing(path)) << "a reader";
    ::close(file);
    // Read access is needed as well, since a shared mapping requires it even if it is just written
    // to.
    file = open(native.c_str(), O_RDWR | O_CLOEXEC);
    EXPECT_TRUE(is_open_for_writing(path)) << "a writer";
    const unique_handle reader = open_file(path);
    EXPECT_TRUE(is_open_for_writing(reader.get())) << "a writer beside a reader";
    void* const memory = mmap(nullptr, 7, PROT_WRITE, MAP_SHARED, file, 0);
    ::close(file);
    // The descriptor is closed, but the mapping can still change the file until it is unmapped.
    EXPECT_TRUE(is_open_for_writing(path)) << "a writer to memory that is shared with the file";
    munmap(memory, 7);
    EXPECT_FALSE(is_open_for_writing(path));
    EXPECT_FALSE(is_open_for_writing(reader.get()));
}

// Whoever opens the file at that moment is neither refused nor held up, and the kernel's signal does not end
// this process.
TEST(file_writers, may_begin_while_they_are_looked_for) {
    const scratch_folder folder;
    folder.write("a.txt");
    std::atomic<bool> has_ended = false;
    std::thread program([&] {
        for (int i = 0; i < 2000; ++i) {
            const int file = open((folder.native() / "a.txt").c_str(), O_WRONLY | O_CLOEXEC);
            // An open that was refused because of the search would give -1.
            EXPECT_GE(file, 0);
            ::close(file);
        }
        has_ended = true;
    });
    while (!has_ended) is_open_for_writing(folder.path("a.txt"));
    program.join();
    // The last writer has closed by now, so the searches must not have left anything that looks
    // like one.
    EXPECT_FALSE(is_open_for_writing(folder.path("a.txt")));
}

} // namespace
} // namespace platform
