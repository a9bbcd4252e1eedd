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
pipe_snapshot from(std::string source, pipe_snapshot pipe) {
    pipe.source = std::move(source);
    return pipe;
}
pipe_snapshot peer(range_queue own, range_queue current = {}) {
    return {.current_ranges = current, .own_ranges = own, .source = "peer", .is_peer = true};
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
         {.file_size = 9,
          .undownloaded = span(0, 9),
          .error_list = {span(0, 6)},
          .pipes = {idle()},
          .may_correct = [](const range&, std::size_t) { return false; }},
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

TEST(dispatch_plan, divides_between_sources_by_their_speeds) {
    const auto task = [](std::uint64_t size, pipe_snapshot present, pipe_snapshot added) {
        return pass_inputs{.file_size = size,
                           .undownloaded = span(0, size),
                           .pipes = {from("a", present), from("b", added)}};
    };
    const auto fetching_all = [](std::uint64_t size, std::optional<std::uint32_t> speed) {
        return fetching(span(0, size), speed);
    };
    const auto idle_at_end = [](std::optional<std::uint32_t> speed) {
        return standing_at(range::open, speed);
    };
    expect_plans({
        {"one that is three times as fast, after its connect time",
         task(5 * MiB, fetching_all(5 * MiB, MiB), idle_at_end(3 * MiB)),
         {{0, {span(0, 2 * MiB)}}, {1, {span(2 * MiB, 5 * MiB)}}}},
        {"an unknown speed",
         task(4 * MiB, fetching_all(4 * MiB, MiB), idle()),
         {{0, {span(0, 2 * MiB)}}, {1, {span(2 * MiB, 4 * MiB)}}}},
        {"a present pipe that has stopped",
         task(4 * MiB, fetching_all(4 * MiB, 0), idle_at_end(MiB)),
         {{0, {span(0, 32 * KiB)}}, {1, {span(32 * KiB, 4 * MiB)}}}},
        {"more than 64 bits of bytes times speed",
         task(801 * GiB, fetching_all(801 * GiB, GiB), idle_at_end(GiB)),
         {{0, {span(0, 401 * GiB)}}, {1, {span(401 * GiB, 801 * GiB)}}}},
        {"a large file between two blocks",
         {.file_size = 41 * MiB,
          .undownloaded = span(0, 41 * MiB),
          .pipes = {from("a", fetching(span(0, 41 * MiB))), from("b", idle())},
          .block_size = 2 * MiB},
         {{0, {span(0, 20 * MiB)}}, {1, {span(20 * MiB, 41 * MiB)}}}},
        {"a source of only a part of the file",
         {.file_size = 9 * MiB,
          .undownloaded = span(0, 9 * MiB),
          .pipes = {from("a", fetching(span(0, 9 * MiB))),
                    from("b", {.own_ranges = span(3 * MiB, 5 * MiB)})}},
         {{0, {span(0, 3 * MiB)}}, {1, {span(3 * MiB, 5 * MiB)}}}},
    });
}

TEST(dispatch_plan, has_a_wrong_block_fetched_whole_by_one_source) {
    // Of four blocks the middle two are wrong.
    constexpr range first = span(MiB, 2 * MiB), second = span(2 * MiB, 3 * MiB);
    const auto task = [&](std::vector<pipe_snapshot> pipes) {
        for (std::size_t i = 0; i < pipes.size(); ++i)
            pipes[i].source = std::string(1, static_cast<char>('a' + i));
        return pass_inputs{.file_size = 4 * MiB,
                           .undownloaded = span(MiB, 3 * MiB),
                           .error_list = {first, second},
                           .pipes = pipes};
    };
    const auto refusing = [](pass_inputs inputs, std::size_t refused) {
        inputs.may_correct = [refused](const range&, std::size_t pipe) { return pipe != refused; };
        return inputs;
    };
    const auto after = [](pass_inputs inputs, std::string source, range_queue delivered) {
        inputs.deliveries = [=](const range& block) {
            return block.pos() == MiB ? std::vector<delivery>{{source, delivered}} : std::vector<delivery>();
        };
        return inputs;
    };
    const pipe_snapshot slow = standing_at(4 * MiB, 100 * KiB), fast = standing_at(4 * MiB, 10 * MiB);
    expect_plans({
        {"by the fastest", task({slow, fast}), {{0, {second}}, {1, {first}}}},
        {"by one that may", refusing(task({slow, fast}), 1), {{0, {first}}, {1, {}}}, disabled},
        {"by the one that has most of it",
         after(task({slow, without_connect_time(idle())}), "b", span(MiB, MiB + 100)),
         {{0, {first}}, {1, {second}}}},
        {"which fetches the rest",
         after(task({slow}), "a", range_list{span(MiB, MiB + 100), span(MiB + 200, MiB + 300)}),
         {{0, {span(MiB + 100, 2 * MiB)}}}},
        {"a fast one takes over what a slow one has not begun",
         task({fetching(span(MiB + 5, 3 * MiB), 100 * KiB), fast}),
         {{0, {span(MiB + 5, 2 * MiB)}}, {1, {second}}}},
        {"and joins it at what it has",
         task({fetching(span(MiB + 5, 2 * MiB), 100 * KiB), fetching(second, 9 * MiB), fast}),
         {{2, {first}}}},
        {"a third one replaces the slowest",
         refusing(
             task({fetching(first, 200 * KiB), fetching(first, 100 * KiB), fetching(second, 90 * MiB), fast}),
             4),
         {{1, {}}, {3, {first}}}},
        {"a peer that was on its way to it stops before that",
         {.file_size = 4 * MiB,
          .undownloaded = second,
          .error_list = {second},
          .pipes = {peer(range(), span(MiB, 3 * MiB)), peer(range())}},
         {{0, {}}, {1, {second}}}},
    });
}

TEST(dispatch_plan, works_behind_a_server_without_ranges) {
    const auto stream = [](std::uint64_t position, std::optional<std::uint32_t> speed) {
        return without_ranges(from("stream", fetching(span(position, 8 * MiB), speed)));
    };
    const pipe_snapshot resting = without_ranges(from("stream", standing_at(MiB, 50 * MiB)));
    const auto task = [](range_queue missing, std::vector<pipe_snapshot> pipes) {
        return pass_inputs{.file_size = 8 * MiB, .undownloaded = missing, .pipes = pipes};
    };
    expect_plans({
        {"from its position on",
         task(span(2 * MiB, 8 * MiB), {stream(2 * MiB, {}), idle()}),
         {{1, {span(5 * MiB, 8 * MiB)}}}},
        {"it ends when it would only bring what others have sooner",
         task(span(5 * MiB, 8 * MiB), {stream(MiB, MiB), fetching(span(5 * MiB, 8 * MiB), 2 * MiB)}),
         {{0, {}}}},
        {"and takes over where it is faster",
         task(span(5 * MiB, 8 * MiB), {stream(MiB, 50 * MiB), fetching(span(5 * MiB, 8 * MiB), MiB)}),
         {{1, {span(8 * MiB - 32 * KiB, 8 * MiB)}}}},
        {"it begins when all others are closed", task(span(5, 9), {resting, closed()}), {{0, {range()}}}},
        {"or when it outruns them",
         task(span(5 * MiB, 8 * MiB), {resting, fetching(span(5 * MiB, 8 * MiB), MiB)}),
         {{0, {range()}}}},
        {"a block that only it may correct",
         {.file_size = 8 * MiB,
          .undownloaded = span(0, MiB),
          .error_list = {span(0, MiB)},
          .pipes = {idle(), resting},
          .may_correct = [](const range&, std::size_t pipe) { return pipe == 1; }},
         {{0, {}}, {1, {range()}}}},
    });
}

TEST(dispatch_plan, gives_peers_pieces_of_what_they_have) {
    const auto task = [](std::vector<pipe_snapshot> pipes) {
        return pass_inputs{.file_size = 8 * MiB, .undownloaded = span(MiB + 100, 8 * MiB), .pipes = pipes};
    };
    const auto with = [](pass_inputs inputs, range_queue pass_inputs::* field, range_queue value) {
        inputs.*field = value;
        return inputs;
    };
    const auto in_blocks = [](pass_inputs inputs) {
        inputs.block_size = MiB;
        return inputs;
    };
    constexpr std::uint64_t piece = 128 * KiB; // twice the expected length
    const pipe_snapshot everywhere = peer(range());
    expect_plans({
        {"at an end of a free segment",
         task({peer(span(0, 5 * MiB))}),
         {{0, {{MiB + 100, piece}}}},
         disabled},
        {"up to the boundary of a block",
         in_blocks(task({peer(range_list{span(3 * MiB - 100 * KiB, 4 * MiB - 100)})})),
         {{0, {span(3 * MiB - 100 * KiB, 3 * MiB)}}},
         disabled},
        {"priority ranges first",
         with(task({everywhere}), &pass_inputs::priority, span(4 * MiB, 5 * MiB)),
         {{0, {{5 * MiB - piece, piece}}}},
         disabled},
        {"then rare ones, and more if that is little",
         with(task({everywhere}), &pass_inputs::rare, span(6 * MiB, 6 * MiB + 10)),
         {{0, {{6 * MiB, 10}, {8 * MiB - piece / 2, piece / 2}}}},
         disabled},
        {"but the rest of a block before these",
         with(in_blocks(task({everywhere})), &pass_inputs::rare, span(6 * MiB, 6 * MiB + 10)),
         {{0, {{2 * MiB - piece, piece}}}},
         disabled},
        {"the back of what a server is fetching",
         task({from("a", fetching(span(MiB + 100, 8 * MiB))), peer(span(0, 3 * MiB))}),
         {{0, {span(MiB + 100, 3 * MiB - piece)}}, {1, {{3 * MiB - piece, piece}}}},
         disabled},
        {"one more when it will soon have done its work",
         task({peer(range(), range_list{{2 * MiB, 100}})}),
         {{0, {{2 * MiB - piece / 2, piece / 2 + 100}}}},
         disabled},
    });
}

} // namespace
} // namespace wendle
