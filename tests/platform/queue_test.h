// What the tests of requests have in common.
#pragma once

#include "platform/queue/completion_queue.h"

#include <gtest/gtest.h>

constexpr std::uint32_t timeout_ms = 20000; // milliseconds; only a test that fails waits so long

class queue_test : public testing::Test {
protected:
    // The next request to come back, which must be this one.
    void expect(platform::io_request& request, std::uint32_t error, std::uint32_t bytes) {
        ASSERT_EQ(queue.take(timeout_ms), &request);
        EXPECT_EQ(request.error, error);
        EXPECT_EQ(request.bytes, bytes);
    }

    platform::completion_queue queue;
};
