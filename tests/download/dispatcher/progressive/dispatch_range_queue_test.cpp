/*
 * Checks the order in which a queue of ranges is walked for playback. The queue is built from an
 * overall range, the needed ranges and the blocks, and the walk starts at the position given to
 * set_allocate_begin, runs to the end and wraps around to the front. Ranges are written as
 * position and length.
 */
#include "download/dispatcher/progressive/dispatch_range_queue.h"

#include <gtest/gtest.h>

namespace wendle {
namespace {

using plugin_support::range;
using plugin_support::range_list;

range_list play_order(dispatch_range_queue& queue) {
    range_list order;
    for (sequential_range_iterator entry(queue); !entry.is_end(); entry.next()) order.push_back(entry->r);
    return order;
}

TEST(dispatch_range_queue, is_walked_from_the_play_position_around_to_it) {
    const range_list needed{{100, 50}, {200, 50}, {300, 50}};
    const range_list blocks{{400, 100}};
    // Builds a new queue for each position, so no split carries over. Position 270 lies in a gap
    // and starts at 300; 210 lies inside an entry, whose first 10 bytes therefore come last.
    const auto play_from = [&](std::uint64_t position) {
        dispatch_range_queue queue(range(100, 900), needed, blocks);
        queue.set_allocate_begin(position);
        return play_order(queue);
    };
    EXPECT_EQ(play_from(0), (range_list{{100, 50}, {200, 50}, {300, 50}, {400, 100}}));
    EXPECT_EQ(play_from(270), (range_list{{300, 50}, {400, 100}, {100, 50}, {200, 50}}));
    EXPECT_EQ(play_from(210), (range_list{{210, 40}, {300, 50}, {400, 100}, {100, 50}, {200, 10}}));
    EXPECT_EQ(play_from(450), (range_list{{400, 100}, {100, 50}, {200, 50}, {300, 50}}));
    EXPECT_EQ(play_from(600), play_from(0));
    dispatch_range_queue empty(range(0, 100), {}, {});
    EXPECT_TRUE(play_order(empty).empty());
}

TEST(dispatch_range_queue, splits_an_entry_around_what_a_pipe_gets) {
    dispatch_range_queue queue(range(0, 100), range(0, 100), {});
    // Bytes 10 to 30 go to the pipe, which leaves 0 to 10 and 30 to 100 as entries of their own.
    queue.assign(queue.find(0), range(10, 20), nullptr);
    EXPECT_EQ(play_order(queue), (range_list{{0, 10}, {10, 20}, {30, 70}}));
    queue.set_allocate_begin(30);
    EXPECT_EQ(queue.distance(50), 20u);
    // Behind the play position the distance wraps: 70 bytes from 30 to the end, then 10 from the
    // start.
    EXPECT_EQ(queue.distance(10), 80u);
}

} // namespace
} // namespace wendle
