#include "plugin_support/wire/block_buffer.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(block_buffer, is_read_in_pieces) {
    block_buffer buffer(5);
    EXPECT_FALSE(buffer.has_unread());
    EXPECT_TRUE(buffer.assign("abcde", 5));
    char read[8] = {};
    EXPECT_EQ(buffer.read(read, 2), 2);
    EXPECT_FALSE(buffer.assign("123456", 6)) << "more than it holds";
    EXPECT_EQ(buffer.read(read + 2, 6), 3);
    EXPECT_STREQ(read, "abcde");
    EXPECT_FALSE(buffer.has_unread());
    EXPECT_TRUE(buffer.assign("x", 1));
    EXPECT_TRUE(buffer.has_unread());
}

} // namespace
} // namespace plugin_support
