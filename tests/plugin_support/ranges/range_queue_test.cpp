#include "plugin_support/ranges/range_queue.h"

#include <bitset>
#include <gmock/gmock.h>
#include <random>

using testing::ElementsAre;
using testing::IsEmpty;

namespace plugin_support {
namespace {

constexpr std::uint64_t open = range::open;

// A file of 40 bytes, and a last bit for everything beyond them.
constexpr std::size_t file_size = 40;
using byte_set = std::bitset<file_size + 1>;

byte_set bytes_of(range r) {
    byte_set bytes;
    for (std::uint64_t i = r.pos(); i < std::min<std::uint64_t>(r.end(), bytes.size()); ++i) bytes.set(i);
    return bytes;
}

// Also checks the queue's invariant.
byte_set bytes_of(const range_queue& queue) {
    byte_set bytes;
    const range* before = nullptr;
    for (const range& r : queue.ranges()) {
        EXPECT_LT(r.pos(), r.end()) << "an empty range in " << queue.to_string_line();
        EXPECT_TRUE(!before || before->end() < r.pos()) << "neighbours meet in " << queue.to_string_line();
        bytes |= bytes_of(r);
        before = &r;
    }
    return bytes;
}

class range_queue_model : public testing::Test {
protected:
    range any_range() {
        const std::uint64_t pos = number(file_size);
        if (number(12) == 0) return {pos, open};
        return {pos, std::min<std::uint64_t>(number(12), file_size - pos)};
    }
    range_queue any_queue() {
        range_queue queue;
        for (std::size_t count = number(8); count > 0; --count) queue.add_range(any_range());
        return queue;
    }
    std::size_t number(std::size_t below) { return random_() % below; }

    std::mt19937 random_{20110305};
};

TEST_F(range_queue_model, holds_for_edits) {
    for (int round = 0; round < 2000; ++round) {
        range_queue queue;
        byte_set model;
        for (int step = 0; step < 12; ++step) {
            const range r = any_range();
            const std::string before = queue.to_string_line();
            const bool add = number(3) != 0;
            add ? queue.add_range(r) : queue.remove_range(r);
            add ? model |= bytes_of(r) : model &= ~bytes_of(r);
            ASSERT_EQ(bytes_of(queue), model)
                << before << (add ? "with" : "without") << " [" << r.pos() << ", " << r.end() << ")";
        }
    }
}

TEST_F(range_queue_model, holds_for_queries) {
    for (int round = 0; round < 20000; ++round) {
        const range_queue queue = any_queue();
        const byte_set model = bytes_of(queue);
        range r = any_range();
        if (r.length() == 0) r.set_length(1);
        const byte_set wanted = bytes_of(r);
        SCOPED_TRACE(queue.to_string_line() + "and [" + std::to_string(r.pos()) + ", " +
                     std::to_string(r.end()) + ")");

        ASSERT_EQ(queue.intersects(r), (model & wanted).any());
        ASSERT_EQ(queue.contains(r), (model & wanted) == wanted);
        range_queue gaps, inside;
        queue.gaps_in(r, gaps);
        ASSERT_EQ(bytes_of(gaps), wanted & ~model);
        queue.intersect_range_to(r, inside);
        ASSERT_EQ(bytes_of(inside), wanted & model);
        range_queue first(range(0, 0));
        ASSERT_EQ(queue.first_overlap(r, first.ranges().front()), !inside.ranges().empty());
        ASSERT_EQ(first.ranges().front(), inside.ranges().empty() ? range(0, 0) : inside.ranges().front());

        range_list pieces;
        range_list_subtract(queue.ranges(), r, pieces);
        range_queue rest = queue;
        rest.remove_range(r);
        ASSERT_EQ(bytes_of(range_queue(pieces)), bytes_of(rest));
    }
}

TEST_F(range_queue_model, holds_for_set_operations) {
    for (int round = 0; round < 20000; ++round) {
        const range_queue a = any_queue();
        const range_queue b = any_queue();
        const byte_set in_a = bytes_of(a);
        const byte_set in_b = bytes_of(b);
        SCOPED_TRACE(a.to_string_line() + "and " + b.to_string_line());

        range_queue result = a;
        result.unite(b);
        ASSERT_EQ(bytes_of(result), in_a | in_b);
        result = a;
        result.subtract(b);
        ASSERT_EQ(bytes_of(result), in_a & ~in_b);
        result = a;
        result.intersect(b);
        ASSERT_EQ(bytes_of(result), in_a & in_b);

        range_queue minus, common, all, missing;
        a.split_by(b, minus, common);
        ASSERT_EQ(bytes_of(minus), in_a & ~in_b);
        ASSERT_EQ(bytes_of(common), in_a & in_b);
        a.unite_and_diff(b, all, missing);
        ASSERT_EQ(bytes_of(all), in_a | in_b);
        ASSERT_EQ(bytes_of(missing), in_b & ~in_a);

        ASSERT_EQ(a.contains(b), (in_a & in_b) == in_b);
        ASSERT_EQ(a.intersects(b), (in_a & in_b).any());
    }
}

TEST_F(range_queue_model, holds_for_lists_in_any_order) {
    for (int round = 0; round < 5000; ++round) {
        range_list list;
        byte_set model;
        for (std::size_t count = number(8); count > 0; --count) {
            const range r = any_range();
            if (r.length() == 0) continue;
            list.push_back(r);
            model |= bytes_of(r);
        }
        ASSERT_EQ(bytes_of(range_queue(list)), model);
    }
}

TEST(range, covers_and_compares) {
    EXPECT_EQ(range(100, open).end(), open);
    EXPECT_TRUE(range().is_full_range());
    EXPECT_FALSE(range(1, open).is_full_range());
    EXPECT_TRUE(range(0, 10).is_contain({10, 0}));
    EXPECT_FALSE(range(0, 10).is_contain({11, 0}));
    EXPECT_TRUE(range(5, open).is_contain({1000, open}));
    EXPECT_LT(range(0, 10), range(0, 20));
    EXPECT_LT(range(0, 20), range(1, 0));
    EXPECT_EQ(range::intersection({0, 10}, {10, 10}), range(0, 0));

    range_list list(1, range(3, 4));
    list.resize(2); // what is added is the whole file
    EXPECT_THAT(list, ElementsAre(range(3, 4), range(0, open)));
}

TEST(range_queue, keeps_lone_empty_ranges_of_a_list) {
    const range_queue queue({{30, 10}, {0, 10}, {10, 5}, {50, 0}});
    EXPECT_THAT(queue.ranges(), ElementsAre(range(0, 15), range(30, 10), range(50, 0)));
}

TEST(range_queue, tolerates_a_list_whose_end_overflows) {
    const range_list list{{10, open - 5}};
    EXPECT_EQ(range_queue(list).ranges(), list);
}

TEST(range_queue, measures) {
    const range_queue queue({{0, 10}, {20, 5}, {30, 10}});
    EXPECT_EQ(queue.total_length(), 25u);
    EXPECT_EQ(queue.span(), range(0, 40));
    EXPECT_EQ(queue.longest(), range(0, 10));
    EXPECT_EQ(queue.shortest(), range(20, 5));
    EXPECT_EQ(range_queue().span(), range(0, 0));
    EXPECT_EQ(range_queue().longest(), range(0, 0));
    EXPECT_EQ(range_queue().shortest(), range(0, open));

    range longest;
    EXPECT_FALSE(queue.contains_with_longest(range_queue({{1, 2}, {4, 3}, {24, 9}}), longest));
    EXPECT_EQ(longest, range(4, 3));
    EXPECT_TRUE(queue.contains_or_reaches({8, 20}, 10));
    EXPECT_FALSE(queue.contains_or_reaches({8, 20}, 11));
}

TEST(range_queue, shifts_and_leaves_open_ends_open) {
    range_queue queue(range(0, 10));
    queue.add_range({100, open});
    queue.shift_forward(50);
    EXPECT_THAT(queue.ranges(), ElementsAre(range(50, 10), range(150, open)));
    queue.shift_back(50);
    EXPECT_THAT(queue.ranges(), ElementsAre(range(0, 10), range(100, open)));
}

TEST(range_queue, intersects_only_with_long_enough_ranges) {
    range_list common;
    range_queue(range(0, 100)).intersect_min_length_to(range_queue({{0, 10}, {20, 20}}), 11, common);
    EXPECT_THAT(common, ElementsAre(range(20, 20)));
}

TEST(range_queue, appends_unions_and_differences_to_their_output) {
    range_queue out(range(70, 10));
    range_queue(range(0, 10)).unite_to(range_queue(range(5, 10)), out);
    range_queue(range(0, 10)).subtract_to(range_queue(range(5, 10)), out);
    EXPECT_THAT(out.ranges(), ElementsAre(range(70, 10), range(0, 15), range(0, 5)));
}

TEST(range_queue, writes_itself_for_logs) {
    std::string text = "old";
    range_queue().to_string(text);
    EXPECT_THAT(text, IsEmpty());
    const range_queue queue({{0, 10}, {20, 5}});
    queue.to_string(text);
    EXPECT_EQ(text, "(1)[0, 10, 10)\r\n(2)[20, 5, 25)");
    EXPECT_EQ(queue.to_short_string(), "[0,10],[20,5]");
    EXPECT_EQ(queue.to_string_line(), "(1)[0, 10, 10) (2)[20, 5, 25) ");
    // a piece has room for 63 characters
    const range_queue far(range(10'000'000'000'000'000'000u, 8'000'000'000'000'000'000u));
    EXPECT_EQ(far.to_string_line(), "(1)[10000000000000000000, 8000000000000000000, 1800000000000000");
}

} // namespace
} // namespace plugin_support
