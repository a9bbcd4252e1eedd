/*
 * Checks opening, reading, writing, times and closing through handles, and in two tests through
 * the file_object behind a handle. Results are compared with last_error, with the content on disk
 * and with get_file_info. Some tests run threads against an open or a close to show that neither
 * is disturbed by what happens at the same time.
 */
#include "platform/files/file.h"

#include "platform/error.h"
#include "platform/files/internal/file_object.h"
#include "support/scratch_folder.h"

#include <array>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>
#include <vector>

namespace {

using namespace platform;

// Reads at most 65,536 bytes. An empty file gives an empty string, while a file that is missing or
// cannot be read gives "cannot be read".
std::string content(const std::string& path) {
    const unique_handle file = open_file(path, {.share = share_all});
    std::string text(1 << 16, '\0');
    const auto size = read_at(file.get(), 0, text.data(), text.size());
    return size ? text.substr(0, *size) : "cannot be read";
}

TEST(file, opens_as_its_disposition_says) {
    const scratch_folder folder;
    const struct {
        std::uint32_t disposition;
        bool exists;
        bool opens;
        // Set on success, too: create_always and open_always report already_exists when they open
        // a file that was there.
        std::uint32_t error;
        std::string_view then; // the file's content afterwards
    } cases[] = {
        {create_new, false, true, no_error, ""},
        {create_new, true, false, file_exists, "old"},
        {create_always, false, true, no_error, ""},
        {create_always, true, true, already_exists, ""},
        {open_existing, false, false, file_not_found, "cannot be read"},
        {open_existing, true, true, no_error, "old"},
        {open_always, false, true, no_error, ""},
        {open_always, true, true, already_exists, "old"},
        {truncate_existing, false, false, file_not_found, "cannot be read"},
        {truncate_existing, true, true, no_error, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "disposition " << c.disposition << ", exists " << c.exists);
        const std::string path = folder.path("a.txt");
        std::filesystem::remove(folder.native() / "a.txt");
        if (c.exists) folder.write("a.txt", "old");
        // An arbitrary error beforehand shows that a successful open sets no_error itself.
        set_last_error(1);
        // The handle lives only for this statement, so the file is closed again before its content
        // is read.
        const bool opens(
            open_file(path, {.access = access_read | access_write, .disposition = c.disposition}));
        EXPECT_EQ(last_error(), c.error);
        EXPECT_EQ(opens, c.opens);
        EXPECT_EQ(content(path), c.then);
    }
}

// A rename replaces the name in one step, so it exists at every moment. An open must therefore
// succeed even if the file it found is replaced before it is done.
TEST(file, is_found_while_others_replace_it) {
    const scratch_folder folder;
    folder.write("a.txt", "old");
    // Declared after the folder, so that it is stopped and joined before the folder goes, even
    // when the assertion below ends the test early.
    std::jthread replacer([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            folder.write("new", "new");
            std::filesystem::rename(folder.native() / "new", folder.native() / "a.txt");
        }
    });
    for (int i = 0; i < 3000; ++i) ASSERT_TRUE(open_file(folder.path("a.txt"))) << last_error();
}

TEST(file, names_the_reason_when_it_cannot_open) {
    const scratch_folder folder;
    std::filesystem::create_directory(folder.native() / "sub");
    // Opening a pipe for reading normally waits for a writer, and none comes here.
    mkfifo((folder.native() / "pipe").c_str(), 0600);
    const struct {
        std::string name;
        std::uint32_t access, error;
    } cases[] = {
        {"missing", access_read, file_not_found}, {"missing\\a.txt", access_read, path_not_found},
        {"sub", access_read, access_denied},      {"sub", access_write, access_denied},
        {"pipe", access_read, access_denied}, // without blocking for its other end
    };
    for (const auto& c : cases) {
        EXPECT_FALSE(open_file(folder.path(c.name), {.access = c.access})) << c.name;
        EXPECT_EQ(last_error(), c.error) << c.name;
    }
    // The same access to the same folder that was refused above succeeds with this flag.
    EXPECT_TRUE(open_file(folder.path("sub"), {.access = access_write, .flags = flag_open_directories}));
}

// The deletion belongs to the file and not to the name it was opened by: after the move to b,
// closing removes b.
TEST(file, is_deleted_on_close_when_asked) {
    const scratch_folder folder;
    unique_handle file = open_file(folder.path("a"), {.access = access_write,
                                                      .share = share_delete,
                                                      .disposition = create_new,
                                                      .flags = flag_delete_on_close});
    EXPECT_TRUE(move_file(folder.path("a"), folder.path("b")));
    EXPECT_TRUE(get_file_info(folder.path("b")));
    file.reset();
    EXPECT_FALSE(get_file_info(folder.path("b")));
}

TEST(file, transfers_long_page_lists) {
    // Exactly 4096 bytes and aligned to them, as transfers that bypass the page cache need aligned
    // memory.
    struct alignas(4096) page {
        std::array<std::uint32_t, 1024> numbers;
    };
    // Linux takes at most 1024 buffers in one vectored call, so 3000 pages cannot go in a single
    // one.
    constexpr std::size_t count = 3000, size = count * sizeof(page);
    std::vector<page> written(count), read(count);
    // Each page is filled with its own index, so a page in the wrong place is noticed.
    for (std::uint32_t i = 0; i < count; ++i) written[i].numbers.fill(i);
    // The pages of a file are not contiguous in memory.
    const auto pages_of = [](std::vector<page>& memory) {
        std::vector<void*> pages;
        // 7 and 3000 have no common divisor, so each page occurs exactly once: 0, 7, 14 and so on,
        // and after 2996 comes 3.
        for (std::size_t i = 0; i < count; ++i) pages.push_back(&memory[i * 7 % count]);
        return pages;
    };
    // Both lists have the same order, so the two memories can be compared as a whole.
    const auto from = pages_of(written), to = pages_of(read);
    const scratch_folder folder;
    for (const std::uint32_t flags : {0u, std::uint32_t{flag_unbuffered}})
        for (const std::uint64_t position : {0, 4096, 100}) { // the last one cannot bypass the page cache
            SCOPED_TRACE(testing::Message() << "flags " << flags << ", position " << position);
            const unique_handle file = open_file(
                folder.path("pages"),
                {.access = access_read | access_write, .disposition = create_always, .flags = flags});
            ASSERT_TRUE(write_at(file.get(), position, {from, sizeof(page)})) << last_error();
            EXPECT_EQ(get_file_info(file.get())->size, position + size);
            // Clears what the read has to fill. The size stays the same, so the memory does not
            // move and the pointers in the list remain valid.
            read.assign(count, {});
            EXPECT_EQ(read_at(file.get(), position, {to, sizeof(page)}), size);
            EXPECT_TRUE(std::memcmp(read.data(), written.data(), size) == 0);
            // The file ends inside the list.
            EXPECT_EQ(read_at(file.get(), position + 8192, {to, sizeof(page)}), size - 8192);
        }
}

// Reading 8 bytes at 4 of 6 gives the 2 that are left. At or beyond the end the result is 0 bytes
// and not a failure.
TEST(file, ends_a_read_at_the_end) {
    const scratch_folder folder;
    folder.write("six", "sixsix");
    const unique_handle file = open_file(folder.path("six"));
    char text[8];
    EXPECT_EQ(read_at(file.get(), 4, text, sizeof text), 2);
    EXPECT_EQ(read_at(file.get(), 6, text, sizeof text), 0);
    EXPECT_EQ(read_at(file.get(), 100, text, sizeof text), 0);
    EXPECT_FALSE(write_at(file.get(), 0, text, 1));
    EXPECT_EQ(last_error(), access_denied);
    void* const page = text;
    // One level below, the same position gives the error end_of_file, which read_at turns into 0
    // bytes.
    EXPECT_EQ(find<file_object>(file.get())->read(6, {{&page, 1}, 1}).error, end_of_file);
}

TEST(file, keeps_times_and_attributes) {
    const scratch_folder folder;
    folder.write("a.txt");
    const std::string path = folder.path("a.txt");
    // The last digits are not zero, so times rounded to a coarser unit would not be equal.
    constexpr file_time accessed = 130'000'000'000'000'001, written = 131'000'000'000'000'002;
    {
        const unique_handle file = open_file(path, {.access = access_write_attributes});
        ASSERT_TRUE(set_file_times(file.get(), accessed, {}));
        // The empty argument must leave the access time from the call before as it is.
        ASSERT_TRUE(set_file_times(file.get(), {}, written));
        EXPECT_EQ(get_file_info(file.get())->accessed, accessed);
        EXPECT_EQ(get_file_info(file.get())->written, written);
    }
    EXPECT_EQ(get_file_info(path)->written, written);
    EXPECT_EQ(get_file_info(path)->attributes, attribute_normal);
    // Without write permission for its owner, the file counts as read-only.
    std::filesystem::permissions(folder.native() / "a.txt", std::filesystem::perms::owner_read);
    EXPECT_EQ(get_file_info(path)->attributes, attribute_read_only);
}

TEST(file, finishes_running_transfers_before_it_closes) {
    const scratch_folder folder;
    std::string text(1 << 20, 'x');
    void* const page = text.data();
    for (int round = 0; round < 20; ++round) {
        unique_handle file =
            open_file(folder.path("a"), {.access = access_write, .disposition = create_always});
        const auto object = find<file_object>(file.get());
        std::vector<std::thread> writers;
        std::atomic<int> in_flight = 0;
        // Each writer has its own 1 MiB range, at 0, 1 and 2 MiB, and all of them write from the
        // same memory.
        for (std::uint64_t i = 0; i < 3; ++i)
            writers.emplace_back([&, i] {
                transfer_result result;
                // Goes on until closing the handle makes a write fail. The object outlives the
                // handle, so calling it then is still valid.
                do {
                    result = object->write(i << 20, {{&page, 1}, text.size()});
                    // Counts writes that have returned and never goes down. At 3 transfers are
                    // under way, though one thread may have made all three.
                    ++in_flight;
                } while (result.error == no_error);
                EXPECT_EQ(result.error, operation_aborted);
            });
        while (in_flight < 3) std::this_thread::yield();
        ASSERT_TRUE(resize(file.get(), 1 << 10));
        file.reset();
        // Opened without sharing deletion, so this succeeds only if closing has released the file,
        // although the threads still use the object.
        EXPECT_TRUE(delete_file(folder.path("a"))) << last_error();
        for (std::thread& writer : writers) writer.join();
    }
}

} // namespace
