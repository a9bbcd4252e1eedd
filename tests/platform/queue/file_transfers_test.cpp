#include "platform/error.h"
#include "platform/files/file.h"
#include "platform/queue_test.h"
#include "support/scratch_folder.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <set>
#include <vector>

namespace {

using namespace platform;

class file_transfers_test : public queue_test {
protected:
    const scratch_folder folder;
};

TEST_F(file_transfers_test, writes_and_reads_a_long_list_of_pages) {
    constexpr std::size_t page_size = 4096, count = 3000;
    std::vector<char> content(page_size * count), copy(content.size());
    for (std::size_t i = 0; i < content.size(); ++i) content[i] = static_cast<char>(i / page_size + i);
    const auto pages_of = [](std::vector<char>& memory) {
        std::vector<void*> pages;
        for (std::size_t i = 0; i < memory.size(); i += page_size) pages.push_back(memory.data() + i);
        std::reverse(pages.begin(), pages.end());
        return pages;
    };
    const unique_handle file =
        open_file(folder.path("pages"), {.access = access_read | access_write, .disposition = create_new});
    ASSERT_TRUE(file);
    const auto from = pages_of(content), to = pages_of(copy);
    io_request request;
    ASSERT_TRUE(queue.write(file.get(), request, 100, {from, page_size}));
    expect(request, no_error, content.size());
    ASSERT_TRUE(queue.read(file.get(), request, 100, {to, page_size}));
    expect(request, no_error, content.size());
    EXPECT_TRUE(content == copy);

    ASSERT_TRUE(queue.read(file.get(), request, 100 + content.size() - 10, copy.data(), 100));
    expect(request, no_error, 10);
    ASSERT_TRUE(queue.read(file.get(), request, 100 + content.size(), copy.data(), 100));
    expect(request, end_of_file, 0);
}

TEST_F(file_transfers_test, closing_or_cancelling_a_file_ends_each_transfer_once) {
    std::vector<char> content(1 << 20);
    for (const bool cancel : {false, true}) {
        unique_handle file =
            open_file(folder.path("file"), {.access = access_write, .disposition = create_always});
        ASSERT_TRUE(file);
        std::vector<io_request> transfers(40);
        for (std::size_t i = 0; i < transfers.size(); ++i)
            ASSERT_TRUE(
                queue.write(file.get(), transfers[i], i * content.size(), content.data(), content.size()));
        if (cancel)
            queue.cancel(file.get());
        else
            file.reset();
        std::set<io_request*> completed;
        for (std::size_t i = 0; i < transfers.size(); ++i) {
            io_request* const request = queue.take(timeout_ms);
            ASSERT_TRUE(request);
            EXPECT_TRUE(completed.insert(request).second);
            EXPECT_EQ(request->error ? 0 : content.size(), request->bytes);
            EXPECT_THAT(request->error, testing::AnyOf(no_error, operation_aborted));
        }
        EXPECT_EQ(queue.take(0), nullptr);
    }
}

// A write that stayed queued behind a cancelled one would never complete.
TEST_F(file_transfers_test, a_file_takes_writes_again_after_cancelling) {
    const unique_handle file =
        open_file(folder.path("file"), {.access = access_write, .disposition = create_always});
    io_request first, second;
    for (int round = 0; round < 100; ++round) {
        ASSERT_TRUE(queue.write(file.get(), first, 0, "a", 1));
        queue.cancel(file.get());
        ASSERT_TRUE(queue.write(file.get(), second, 1, "b", 1));
        ASSERT_TRUE(queue.take(timeout_ms) && queue.take(timeout_ms));
        EXPECT_EQ(second.error, no_error);
    }
}

} // namespace
