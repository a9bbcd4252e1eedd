// The fixture of the completion queue's tests.
#pragma once

#include "platform/queue/completion_queue.h"

#include <gtest/gtest.h>

constexpr std::uint32_t timeout_ms = 20000; // only a failing test waits this long

class queue_test : public testing::Test {
protected:
    // Takes the next completion and checks that it is this request, with this result.
    void expect(platform::io_request& request, std::uint32_t error, std::uint32_t bytes) {
        ASSERT_EQ(queue.take(timeout_ms), &request);
        EXPECT_EQ(request.error, error);
        EXPECT_EQ(request.bytes, bytes);
    }

    platform::completion_queue queue;
};
