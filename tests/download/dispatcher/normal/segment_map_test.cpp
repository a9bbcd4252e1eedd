/*
 * Checks segment_map, which splits a file into segments that know whether they are downloaded or
 * in error and which pipes are to fetch them. Two tests edit a small map and compare its text with
 * the expected one. The third makes the same random edits to a map and to a plain list of pipes
 * for each byte, and the two must agree.
 */
#include "download/dispatcher/normal/segment_map.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <span>

namespace wendle {
namespace {

using plugin_support::range;
using plugin_support::range_queue;

struct segment_map_test : testing::Test {
    segment_map_test() {
        // With this range a pipe may extend anywhere, until a test narrows it.
        for (pipe_snapshot& pipe : pipes) pipe.own_ranges = range();
    }

    // Returns each segment as its position and then: "." if downloaded, "!" if in error, a letter for each
    // pipe.
    std::string text(const segment_map& map) const {
        std::string result;
        for (const segment& each : map.segments()) {
            result += (result.empty() ? "" : " ") + std::to_string(each.bytes.pos());
            if (each.downloaded) result += '.';
            if (each.in_error) result += '!';
            // The letter is the pipe's place in the array, so the map may list only pipes of this
            // fixture.
            for (const pipe_snapshot* pipe : each.pipes) result += static_cast<char>('a' + (pipe - a));
        }
        return result;
    }

    std::array<pipe_snapshot, 3> pipes;
    pipe_snapshot *const a = &pipes[0], *const b = &pipes[1], *const c = &pipes[2];
};

TEST_F(segment_map_test, edits_split_only_what_they_change) {
    segment_map map(100, range_queue({{10, 40}, {60, 30}}));
    EXPECT_EQ(text(map), "0. 10 50. 60 90.");
    map.add_pipe_to_range({10, 40}, a);
    map.add_pipe_to_range({40, 30}, b);
    EXPECT_EQ(text(map), "0. 10a 40ab 50.b 60b 70 90.");
    map.assign_sole({20, 10}, c);
    map.remove_pipe_from_range({15, 30}, b);
    map.mark_error({95, 5});
    // b leaves bytes 40 to 44, so there is a cut at 45 but none at 15, where b was not listed. The
    // segments at 30 and 40 both have a alone now, yet stay apart; ranges_by_pipe joins them.
    EXPECT_EQ(text(map), "0. 10a 20c 30a 40a 45ab 50.b 60b 70 90. 95.!");
    EXPECT_EQ(map.ranges_by_pipe()[a], range_queue({{10, 10}, {30, 20}}));
}

TEST_F(segment_map_test, a_lone_pipe_extends_over_free_segments_as_far_as_it_owns_them) {
    segment_map map(100, range_queue({{0, 50}, {60, 40}}));
    map.add_pipe_to_range({0, 10}, a);
    map.add_pipe_to_range({20, 5}, b);
    map.add_pipe_to_range({20, 5}, c);
    map.add_pipe_to_range({30, 5}, b);
    map.add_pipe_to_range({60, 5}, c);
    c->own_ranges = range(0, 80);
    map.extend_lone_pipes();
    // a grows up to 20, where others begin. Two pipes share 20, so 25 stays free. b stops at the
    // downloaded 50, and c at 80, where its own ranges end.
    EXPECT_EQ(text(map), "0a 20bc 25 30b 50. 60c 80");
}

TEST_F(segment_map_test, random_edits_agree_with_a_map_of_single_bytes) {
    constexpr std::uint64_t size = 64;
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        segment_map map(size, range(0, size));
        std::array<pipe_list, size> model;
        for (int edit = 0; edit < 12; ++edit) {
            const std::uint64_t pos = random() % (size + 1);
            // The length can be 0, even at position 64, so edits that must change nothing are
            // tried too.
            const range bytes(pos, random() % (size - pos + 1));
            const pipe_snapshot* const pipe = &pipes[random() % pipes.size()];
            const auto edited = std::span(model).subspan(bytes.pos(), bytes.length());
            if (const auto kind = random() % 3; kind == 0) {
                map.assign_sole(bytes, pipe);
                for (pipe_list& listed : edited) listed = {pipe};
            } else if (kind == 1) {
                map.remove_pipe_from_range(bytes, pipe); // it is never listed twice
                map.add_pipe_to_range(bytes, pipe);
                for (pipe_list& listed : edited) {
                    // The pipe moves to the back, as in the two calls above, because the order of
                    // the list is compared too.
                    std::erase(listed, pipe);
                    listed.push_back(pipe);
                }
            } else {
                map.remove_pipe_from_range(bytes, pipe);
                for (pipe_list& listed : edited) std::erase(listed, pipe);
            }
        }
        std::uint64_t covered = 0;
        for (const segment& each : map.segments()) {
            ASSERT_EQ(each.bytes.pos(), covered);
            ASSERT_GT(each.bytes.length(), 0u);
            for (; covered < each.bytes.end(); ++covered) ASSERT_EQ(each.pipes, model.at(covered));
        }
        ASSERT_EQ(covered, size);
    }
}

} // namespace
} // namespace wendle
