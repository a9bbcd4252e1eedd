/*
 * Checks the table that hands out ids for shared objects: an id finds its object until it is
 * closed, and is refused from then on. Closing notifies the object but does not destroy it while
 * someone still holds it. The last test covers the error code through which refusals are reported,
 * which is kept per thread.
 */
#include "platform/internal/object_table.h"

#include <atomic>
#include <gtest/gtest.h>
#include <set>
#include <thread>
#include <vector>

namespace {

using platform::add_object;
using platform::find;
using platform::handle;

// The flag shows from outside that the table has called on_close. It is atomic because several
// threads look at it.
struct thing : platform::object {
    explicit thing(int v) : value(v) {}
    void on_close() override { closed = true; }
    const int value;
    std::atomic<bool> closed{false};
};
struct other_thing : platform::object {};

TEST(object_table, never_finds_a_closed_id_again) {
    std::set<handle> seen;
    for (int i = 0; i < 300; ++i) {
        const handle id = add_object(std::make_shared<thing>(i));
        // The insertion fails if an id was handed out before, even if that one has been closed
        // since.
        EXPECT_TRUE(seen.insert(id).second);
        EXPECT_EQ(find<thing>(id)->value, i);
        // Closes the ids whose number is not a multiple of three. Of the 300, those for 0, 3 and
        // so on up to 297 stay open, which makes the 100 counted below.
        if (i % 3) platform::close(id);
    }
    int open = 0;
    for (const handle id : seen)
        if (platform::find_object(id)) open += platform::close(id);
    EXPECT_EQ(open, 100);
}

TEST(object_table, refuses_what_is_not_there) {
    const handle id = add_object(std::make_shared<thing>(1));
    EXPECT_TRUE(find<thing>(id));
    EXPECT_FALSE(find<other_thing>(id));
    EXPECT_EQ(platform::last_error(), platform::invalid_handle);
    EXPECT_TRUE(platform::close(id));

    for (const handle stale : {id, handle::none, handle{-1}, handle{1}, handle{0x7FFFFFFF}}) {
        // The error is reset each time, so that every refusal has to set it anew.
        platform::set_last_error(platform::no_error);
        EXPECT_FALSE(platform::close(stale));
        EXPECT_EQ(platform::last_error(), platform::invalid_handle);
        EXPECT_FALSE(platform::find_object(stale));
    }
}

TEST(object_table, keeps_an_object_alive_while_it_is_in_use) {
    const handle id = add_object(std::make_shared<thing>(7));
    const auto held = find<thing>(id);
    platform::close(id);
    EXPECT_TRUE(held->closed);
    EXPECT_EQ(held->value, 7);
}

TEST(object_table, serves_many_threads) {
    std::atomic<handle> shared{handle::none};
    std::atomic<int> closes{0};
    std::vector<std::jthread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&, t] {
            for (int i = 0; i < 2000; ++i) {
                const handle mine = add_object(std::make_shared<thing>(t));
                // The exchange gives each id to exactly one thread, which alone may close it. The
                // object must therefore be found and still be open.
                const handle theirs = shared.exchange(mine);
                if (theirs == handle::none) continue;
                const auto found = find<thing>(theirs);
                EXPECT_TRUE(found && !found->closed);
                closes += platform::close(theirs);
            }
        });
    // This joins the threads. The very first exchange got nothing, so 7999 of the 8000 ids are
    // closed by now and the last one is still in the shared variable.
    threads.clear();
    closes += platform::close(shared);
    EXPECT_EQ(closes, 4 * 2000);
}

TEST(last_error, belongs_to_its_thread) {
    platform::set_last_error(platform::disk_full);
    std::jthread([] {
        EXPECT_EQ(platform::last_error(), platform::no_error);
        platform::set_last_error(platform::access_denied);
    }).join();
    EXPECT_EQ(platform::last_error(), platform::disk_full);
}

} // namespace
