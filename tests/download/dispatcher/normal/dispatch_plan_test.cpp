#include "download/dispatcher/normal/dispatch_plan.h"

#include <gtest/gtest.h>

#include <map>

namespace wendle {
namespace {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

constexpr std::uint64_t KiB = 1024, MiB = 1024 * KiB, GiB = 1024 * MiB;

constexpr range span(std::uint64_t pos, std::uint64_t end) {
    return range::between(pos, end);
}

pipe_snapshot closed() {
    return {};
}
pipe_snapshot idle() {
    return {.own_ranges = range()};
}
// An idle pipe in an unfinished body.
pipe_snapshot standing_at(std::uint64_t position, std::optional<std::uint32_t> speed = {}) {
    return {.own_ranges = range(), .position = position, .speed = speed, .connect_time = 1000};
}
pipe_snapshot fetching(range bytes, std::optional<std::uint32_t> speed = {}) {
    pipe_snapshot pipe = standing_at(bytes.pos(), speed);
    pipe.current_ranges = bytes;
    return pipe;
}
pipe_snapshot without_ranges(pipe_snapshot pipe) {
    pipe.ready = false;
    return pipe;
}
pipe_snapshot without_connect_time(pipe_snapshot pipe) {
    pipe.connect_time.reset();
    return pipe;
}
pipe_snapshot held(pipe_snapshot pipe) {
    pipe.held = true;
    return pipe;
}

struct plan_case {
    const char* name;
    pass_inputs task;
    std::map<std::size_t, range_list> expected; // by pipe
    pass_rules rules = {};
};

constexpr pass_rules disabled{.dispatch_enabled = false};

void expect_plans(const std::vector<plan_case>& cases) {
    for (const plan_case& each : cases) {
        std::map<std::size_t, std::string> planned, expected;
        for (const assignment& given : plan_pass(each.task, each.rules))
            planned[given.pipe] = given.ranges.to_short_string();
        for (const auto& [pipe, ranges] : each.expected)
            expected[pipe] = range_queue(ranges).to_short_string();
        EXPECT_EQ(planned, expected) << each.name;
    }
}

TEST(dispatch_plan, asks_for_everything_while_the_file_cannot_be_divided) {
    const range rest(5, range::open);
    expect_plans({
        {"an unknown size",
         {.undownloaded = rest, .pipes = {closed(), idle(), fetching(rest), idle()}},
         {{1, {rest}}, {3, {rest}}}},
        {"one pipe only",
         {.undownloaded = rest, .pipes = {closed(), idle(), idle()}},
         {{1, {rest}}},
         disabled},
        {"which is at work", {.undownloaded = rest, .pipes = {idle(), fetching(rest)}}, {}, disabled},
        {"a server without ranges",
         {.file_size = 9,
          .undownloaded = span(5, 9),
          .pipes = {without_ranges(closed()), without_ranges(idle())}},
         {{1, {range()}}}},
        {"nothing missing", {.file_size = 9, .pipes = {without_ranges(idle())}}, {}},
        {"no pipe", {.file_size = 9, .undownloaded = span(5, 9)}, {}},
    });
}

TEST(dispatch_plan, takes_a_free_segment_or_divides_an_occupied_one) {
    const auto with_occupied = [](std::uint64_t length) {
        const range occupied(10 * MiB, length);
        return pass_inputs{.file_size = 20 * MiB,
                           .undownloaded = range_list{span(0, MiB), span(2 * MiB, 5 * MiB), occupied},
                           .pipes = {fetching(occupied), idle()}};
    };
    expect_plans({
        {"a free one counts double", with_occupied(5 * MiB), {{1, {span(2 * MiB, 5 * MiB)}}}},
        {"but no more",
         with_occupied(8 * MiB),
         {{0, {span(10 * MiB, 14 * MiB)}}, {1, {span(14 * MiB, 18 * MiB)}}}},
        {"a share is left for pipes that are still connecting",
         {.file_size = 3 * MiB, .undownloaded = span(0, 3 * MiB), .pipes = {closed(), idle(), idle()}},
         {{1, {span(0, 2 * MiB)}}, {2, {span(2 * MiB, 3 * MiB)}}}},
        {"four parts of a huge file",
         {.file_size = 800 * GiB,
          .undownloaded = span(0, 800 * GiB),
          .pipes = {idle(), idle(), idle(), idle()}},
         {{0, {{0, 200 * GiB}}},
          {1, {{400 * GiB, 200 * GiB}}},
          {2, {{200 * GiB, 200 * GiB}}},
          {3, {{600 * GiB, 200 * GiB}}}}},
        {"a pipe takes over what a failed one has left behind it",
         {.file_size = 9, .undownloaded = span(0, 9), .pipes = {fetching(span(0, 5)), closed()}},
         {{0, {span(0, 9)}}}},
        {"a held pipe loses its work",
         {.file_size = 9, .undownloaded = span(0, 9), .pipes = {held(fetching(span(0, 9))), idle()}},
         {{0, {}}, {1, {span(0, 9)}}}},
        {"a block under correction is not for everybody",
         {.file_size = 9, .undownloaded = span(0, 9), .error_list = {span(0, 6)}, .pipes = {idle()}},
         {{0, {span(6, 9)}}}},
        {"ranges to reassign",
         {.file_size = 20,
          .undownloaded = range_list{span(0, 2), span(10, 20)},
          .reassign_ranges = span(1, 2),
          .pipes = {without_connect_time(fetching(span(0, 2)))}},
         {{0, {span(10, 20)}}}},
    });
}

TEST(dispatch_plan, cuts_ranges_to_a_file_that_has_shrunk) {
    expect_plans({
        {"one pipe across the end and one beyond it",
         {.file_size = 100,
          .undownloaded = span(0, 300),
          .error_list = {span(200, 300)},
          .priority = span(150, 160),
          .pipes = {fetching(span(0, 150)), fetching(span(150, 300))}},
         {{0, {span(0, 100)}}, {1, {}}},
         disabled},
    });
}

TEST(dispatch_plan, fetches_priority_ranges_first) {
    const auto task = [](range_list priority, std::vector<pipe_snapshot> pipes) {
        return pass_inputs{
            .file_size = 90, .undownloaded = span(0, 90), .priority = priority, .pipes = pipes};
    };
    const pipe_snapshot busy = fetching(span(0, 90));
    expect_plans({
        {"by an idle pipe", task({span(30, 40)}, {busy, idle()}), {{0, {span(0, 30)}}, {1, {span(30, 40)}}}},
        {"else by a busy one", task({span(30, 40)}, {busy}), {{0, {span(30, 40)}}}},
        {"unless that is at one already", task({span(0, 10), span(30, 40)}, {busy}), {}},
        {"which leaves all its work, though another pipe has split it",
         task({span(30, 40), span(80, 90)}, {busy, idle()}),
         {{0, {span(80, 90)}}, {1, {span(30, 40)}}}},
    });
}

TEST(dispatch_plan, reads_through_downloaded_bytes_where_that_pays) {
    // The first pipe stands `gap` before the last MiB, which the second is fetching.
    constexpr range last = span(MiB, 2 * MiB), front(MiB, 512 * KiB), back(MiB + 512 * KiB, 512 * KiB);
    const auto task = [&](pipe_snapshot first, std::optional<std::uint32_t> rival_speed) {
        return pass_inputs{
            .file_size = 2 * MiB, .undownloaded = last, .pipes = {first, fetching(last, rival_speed)}};
    };
    const auto read_on = [&](std::uint64_t gap) {
        return std::map<std::size_t, range_list>{{0, {span(MiB - gap, front.end())}}, {1, {back}}};
    };
    const std::map<std::size_t, range_list> divided{{0, {back}}, {1, {front}}};
    expect_plans({
        {"the gap of two seconds", task(standing_at(MiB - 200'000, 100'000), 1000), read_on(200'000)},
        {"a byte more", task(standing_at(MiB - 200'001, 100'000), 1000), divided},
        {"a rival as fast", task(standing_at(MiB - 1000, 100'000), 100'000), divided},
        {"an unknown speed", task(standing_at(512 * KiB), {}), read_on(512 * KiB)},
        {"and a byte more", task(standing_at(512 * KiB - 1), {}), divided},
        {"an unknown connect time", task(without_connect_time(standing_at(MiB - 1)), {}), divided},
        {"a speed of 0", task(standing_at(MiB, 0), {}), divided},
        {"disabled, with a gap", task(standing_at(MiB - 1), {}), divided, disabled},
        {"disabled, without one", task(standing_at(MiB), {}), read_on(0), disabled},
    });
}

TEST(dispatch_plan, overlaps_segments_that_are_too_short_to_divide) {
    constexpr range one(0, 16 * KiB - 1), other(MiB, 100);
    const auto task = [&](std::vector<pipe_snapshot> pipes) {
        return pass_inputs{.file_size = 2 * MiB, .undownloaded = range_list{one, other}, .pipes = pipes};
    };
    const pipe_snapshot spare = standing_at(2 * MiB, 5000);
    expect_plans({
        {"two pipes to a segment",
         task({fetching(one), fetching(other), idle(), idle(), idle()}),
         {{2, {one}}, {3, {other}}, {4, {}}}},
        {"a faster one replaces the slowest",
         task({fetching(one, 10), fetching(one, 20), fetching(other, 90), fetching(other, 90), spare}),
         {{0, {}}, {4, {one}}}},
        {"a slower one waits",
         task(
             {fetching(one, 5000), fetching(one, 5000), fetching(other, 5000), fetching(other, 5000), spare}),
         {{4, {}}}},
        {"disabled", task({fetching(one), fetching(other), idle()}), {{2, {}}}, disabled},
    });
}

} // namespace
} // namespace wendle
