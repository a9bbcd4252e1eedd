// Whole downloads in play mode, in simulated time.
#include "timed_download.h"

#include <random>

namespace wendle {
namespace {

constexpr std::uint32_t KiB = 1024;
constexpr std::uint32_t speed_unit = MiB;

using play_mode = dispatcher_test;

// Leaves the source number at 0 for all, as timed_download tells servers apart by their place in
// the list.
std::vector<simulated_link> links_at(std::initializer_list<std::uint32_t> speeds) {
    std::vector<simulated_link> links;
    for (const std::uint32_t speed : speeds) links.push_back({.speed = speed});
    return links;
}

TEST_F(play_mode, fetches_the_file_in_order_and_from_the_position_that_is_played) {
    constexpr std::uint64_t jump = 60 * MiB;
    timed_download download(100 * MiB, MiB, links_at({4 * speed_unit, 4 * speed_unit}));
    // At 8 MiB/s together, 5 s bring at most 40 MiB. The download is thus unfinished, and a
    // request at 50 MiB or beyond would have run too far ahead.
    ASSERT_FALSE(download.run_until(5000));
    // A copy, because the log goes on growing during the second run.
    const std::vector<std::uint64_t> before = download.requests();
    EXPECT_GT(before.size(), 5u);
    EXPECT_TRUE(std::ranges::is_sorted(before));
    EXPECT_LT(before.back(), 50 * MiB);

    download.play_from(jump);
    // The deadline counts from the start of the download, not from the jump. The whole file needs
    // 12.5 s, so the jump may cost 1.5 s at most.
    ASSERT_TRUE(download.run_until(14'000));
    const std::span after = std::span(download.requests()).subspan(before.size());
    EXPECT_EQ(after[0], jump);
    // Finds the first request that lies before its predecessor. That is where the download, having
    // reached the end of the file, turns back to what was left out before the jump.
    const auto start_of_rest = std::ranges::is_sorted_until(after);
    ASSERT_NE(start_of_rest, after.end());
    EXPECT_LT(*start_of_rest, 50 * MiB);
}

// High speed may leave holes anywhere. By 6 s at most 48 MiB have arrived, so after the switch
// each request must start below 50 MiB, which means that the front is filled first.
TEST_F(play_mode, goes_on_in_order_after_high_speed) {
    timed_download download(100 * MiB, MiB, links_at({4 * speed_unit, 4 * speed_unit}),
                            timed_download::high_speed);
    ASSERT_FALSE(download.run_until(3000));
    const std::size_t before = download.requests().size();
    download.set_mode(timed_download::play_mode);
    ASSERT_FALSE(download.run_until(6000));
    EXPECT_LT(std::ranges::max(std::span(download.requests()).subspan(before)), 50 * MiB);
}

// Servers at 8, 4, 2 and 0.25 MiB/s send 256 MiB, and a reader takes half of what they can send together.
TEST_F(play_mode, ends_about_as_fast_as_high_speed_and_a_reader_hardly_waits) {
    const auto links = [](auto change) {
        std::vector<simulated_link> made =
            links_at({8 * speed_unit, 4 * speed_unit, 2 * speed_unit, speed_unit / 4});
        change(made);
        return made;
    };
    // Nine seconds at 14.25 MiB/s are 128 MiB, so the fastest server dies about half-way. The
    // second reaches its 16 MiB after some 4 s of sending. The longest wait is granted when it
    // falls silent, because nothing reports that failure.
    const struct {
        const char* name;
        std::vector<simulated_link> links;
        std::uint64_t max_wait; // ms
    } cases[] = {
        {"all sound", links([](auto&) {}), 2000},
        {"far away", links([](auto& all) {
             for (simulated_link& link : all) link.round_trip = 100;
         }),
         3000},
        {"slowest first", links([](auto& all) { std::ranges::reverse(all); }), 2000},
        {"the fastest dies", links([](auto& all) { all[0].dies_at = 9000; }), 2000},
        {"the second lies", links([](auto& all) { all[1].lies_every = 1; }), 3000},
        {"the second falls silent", links([](auto& all) { all[1].stalls_after = 16 * MiB; }), 6000},
        {"the second fails", links([](auto& all) { all[1].breaks_after = 16 * MiB; }), 2000},
    };
    for (const auto& [name, links, max_wait] : cases) {
        SCOPED_TRACE(name);
        // The yardstick is a run over the same links in high speed, not a computed ideal, so both
        // runs suffer the same failures. Without any, 256 MiB take about 18 s, and play mode may
        // take about 20.
        timed_download fastest(256 * MiB, MiB, links, timed_download::high_speed);
        // Must have finished, or its clock would show the deadline instead of the time it needed.
        ASSERT_TRUE(fastest.run_until(60'000));
        timed_download download(256 * MiB, MiB, links);
        // 7 MiB/s is about half of the 14.25 that the servers send together.
        download.play_from(0, 7 * MiB);
        EXPECT_TRUE(download.run_until(fastest.now() * 112 / 100));
        EXPECT_LE(download.reader_waited(), max_wait);
        EXPECT_LT(download.received_twice(), 256 * MiB / 10);
    }
}

// Sources of any speed that fail, fall silent, die, lie or have no ranges, around an honest origin, while the
// reader jumps about and the mode changes.
TEST_F(play_mode, an_honest_origin_is_enough) {
    const char* const count = std::getenv("SIMULATED_DOWNLOADS");
    for (std::uint32_t seed = 0; seed < (count ? std::strtoul(count, nullptr, 10) : 300); ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const auto below = [&](std::uint64_t limit) { return static_cast<std::uint32_t>(random() % limit); };
        // Gives 0, for never, in three of four cases and otherwise 1 up to the limit.
        const auto rarely = [&](std::uint64_t limit) { return below(4) == 0 ? 1 + below(limit) : 0; };

        // The origin has to stay in front, so this list is not shuffled: timed_download takes the
        // first link as the origin and adds the others only after its first data.
        std::vector<simulated_link> links{{.speed = speed_unit, .has_ranges = below(8) != 0}};
        for (std::uint32_t more = below(6); more > 0; --more)
            links.push_back({.speed = below(4 * MiB >> below(12)),
                             .round_trip = below(300),
                             .breaks_after = rarely(MiB),
                             .stalls_after = rarely(8 * MiB),
                             .dies_at = below(4) == 0 ? below(20'000) : ~std::uint64_t{0},
                             .lies_every = rarely(10),
                             .has_ranges = below(8) != 0});
        // The limit runs from 2^5 to 2^24, so files have between 1 byte and 16 MiB.
        const std::uint32_t size = 1 + below(1u << (5 + below(20)));
        timed_download download(size, 64 * KiB << below(5), links);
        for (std::uint32_t changes = below(4); changes > 0; --changes) {
            // Deadlines are points on one clock. If the second draw is lower than the first,
            // run_until returns at once and the two changes follow each other without any time
            // between them.
            download.run_until(below(10'000));
            // Changes the mode in one of four cases, to 0 or 1.
            if (below(4) == 0) download.set_mode(static_cast<std::int32_t>(below(2)));
            download.play_from(below(size));
        }
        // The loop may have left the other mode behind, and the end is to be reached in play mode.
        download.set_mode(timed_download::play_mode);
        // The origin alone needs up to 16 s, and what others hold up must come again.
        ASSERT_TRUE(download.run_until(60'000));
    }
}

} // namespace
} // namespace wendle
