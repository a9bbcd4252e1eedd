#include "plugin_support/wire/block_size.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(block_size, grows_with_the_file) {
    constexpr std::uint64_t KiB = 1024, MiB = 1024 * KiB;
    const struct {
        std::uint64_t file, block;
    } cases[] = {
        {0, 0},
        {256 * KiB - 1, 256 * KiB - 1},
        {128 * MiB, 256 * KiB},
        {128 * MiB + 1, 512 * KiB},
        {256 * MiB + 1, MiB},
        {512 * MiB, MiB},
        {512 * MiB + 1, 2 * MiB},
    };
    for (const auto& c : cases) EXPECT_EQ(block_size_for_file_size(c.file), c.block) << c.file;
}

} // namespace
} // namespace plugin_support
