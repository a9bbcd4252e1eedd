#include "download/dispatcher/density/density_calculator.h"

#include <gtest/gtest.h>

namespace wendle {
namespace {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

constexpr std::uint64_t KiB = 1024, owned_block = 128 * KiB;

TEST(density, rates_each_block_that_the_ranges_touch) {
    const range_queue first = range(0, 1500), second = range_list{{0, 2000}, {2900, 1000}};
    const range_queue examined = range_list{{100, 50}, {250, 200}, {900, 1200}, {3400, 200}};
    std::string text;
    for (const auto& [block, lacks, density] : calc_block_density({&first, &second}, examined, 3600, 1000))
        text += range_queue(block).to_short_string() + " " + std::to_string(lacks) + " " +
                std::to_string(density) + ", ";
    EXPECT_EQ(text, "[0,1000] 0 665, [1000,1000] 1 0, [2000,1000] 2 921, [3000,600] 1 682, ");
    EXPECT_TRUE(calc_block_density({&first}, examined, 0, 0).empty());
}

TEST(density, counts_owners_by_whole_blocks_and_puts_the_rarest_first) {
    constexpr std::uint64_t size = 10 * owned_block + 5;
    const range_queue all = range(), front = range(0, 200'000),
                      back = range(9 * owned_block + 1, range::open);
    const range_queue missing = range_list{{1000, 3 * owned_block}, {9 * owned_block, range::open}};
    const std::vector<owner_count> expected{
        {range::between(9 * owned_block, 10 * owned_block), 1},
        {range::between(owned_block, 3 * owned_block + 1000), 1},
        {range::between(10 * owned_block, size), 2},
        {range::between(1000, owned_block), 2},
    };
    EXPECT_EQ(owner_counts(missing, {&all, &front, &back}, size), expected);
    EXPECT_TRUE(owner_counts(missing, {&front}, 0).empty());
}

TEST(density, selects_a_third_of_the_pieces_unless_all_are_equally_rare) {
    std::vector<owner_count> pieces;
    for (std::uint64_t i = 0; i < 9; ++i) pieces.push_back({range(i * 100, 10), 1});
    EXPECT_EQ(select_rarest(pieces, 90, 10, 3), range_queue());
    pieces.back().owners = 2;
    EXPECT_EQ(select_rarest(pieces, 90, 10, 3), range_queue({{0, 10}, {100, 10}, {200, 10}}));
    EXPECT_EQ(select_rarest(pieces, 90, 2, 3), range_queue({{0, 10}, {100, 10}}));
    EXPECT_EQ(select_rarest(pieces, 30, 10, 3), range_queue({{0, 10}, {100, 10}}));
}

} // namespace
} // namespace wendle
