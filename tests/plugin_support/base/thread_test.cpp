#include "plugin_support/base/thread.h"

#include <gtest/gtest.h>
#include <stdexcept>

namespace {

struct worker : plugin_support::thread {
    ~worker() override { stop_and_wait(); }
    void run() override {
        was_current = is_current();
        platform::wait(stop_event());
    }

    bool was_current = false;
};

TEST(thread, runs_again_once_it_has_ended) {
    worker tested;
    EXPECT_TRUE(tested.is_finished());
    EXPECT_THROW(tested.stop(), std::logic_error);
    tested.stop_and_wait(); // nothing to wait for

    for (int run = 0; run < 2; ++run) {
        tested.was_current = false;
        ASSERT_TRUE(tested.start());
        EXPECT_FALSE(tested.is_finished());
        EXPECT_FALSE(tested.is_current());
        EXPECT_THROW(tested.start(), std::logic_error);
        tested.stop_and_wait();
        EXPECT_TRUE(tested.is_finished());
        EXPECT_TRUE(tested.was_current);
    }
}

} // namespace
