// Whole downloads in simulated time.
#include "simulated_download.h"

#include <gtest/gtest.h>

#include <random>

namespace wendle {
namespace {

using plugin_support::range;

constexpr std::uint32_t KiB = 1024, MiB = 1024 * KiB;
// The product, 2^30, still fits 32 bits, but the 64-bit type is needed for sizes such as 900 *
// GiB.
constexpr std::uint64_t GiB = 1024 * MiB;

// Returns the milliseconds that the links need together if none ever waits.
std::uint64_t ideal_time(std::uint64_t size, const std::vector<simulated_link>& links) {
    // At least one link must have a speed above 0, as the sum is a divisor. Five links of 2 MiB/s
    // need 25,600 ms for 256 MiB.
    std::uint64_t speed = 0;
    for (const simulated_link& link : links) speed += link.speed;
    return size * 1000 / speed;
}

// The limits are relative to each case: 5 % over the ideal time, 1 % of the file fetched twice,
// and 4 % of the duration between the first pipe's end and the last's. Five equal links may thus
// take 26,880 ms instead of 25,600. The huge file takes over 6,100 simulated seconds, so it
// advances 500 ms at once and needs about 12,000 steps rather than 1.2 million.
TEST(simulated_download, pipes_end_together_and_fetch_little_twice) {
    const struct {
        const char* name;
        std::uint64_t size;
        std::vector<simulated_link> links;
        std::uint32_t step = 5;
    } cases[] = {
        {"five equal", 256 * MiB, std::vector<simulated_link>(5, {2 * MiB})},
        {"connected one by one", 256 * MiB, {{2 * MiB, 5}, {2 * MiB, 20}, {2 * MiB, 35}, {2 * MiB, 50}}},
        {"different speeds", 512 * MiB + 1, {{8 * MiB}, {4 * MiB}, {2 * MiB}, {MiB / 4}}},
        {"one that crawls", 64 * MiB - 1, {{KiB}, {2 * MiB}, {2 * MiB}}},
        {"a huge file", 900 * GiB + 7, {{100 * MiB}, {50 * MiB}, {MiB}}, 500},
    };
    for (const auto& [name, size, links, step] : cases) {
        SCOPED_TRACE(name);
        simulated_download download(simulated_file(size), links, step);
        EXPECT_TRUE(download.run_until(ideal_time(size, links) * 105 / 100));
        EXPECT_LT(download.received_twice(), size / 100);
        EXPECT_LT(download.longest_idle_end(), download.now() / 25);
        EXPECT_LT(download.requests(), 100u);
    }
}

TEST(simulated_download, one_pipe_needs_one_request) {
    // The transfer alone takes 10 s, which leaves one second for the round trip. Passes run every
    // two seconds meanwhile, and none of them may make the pipe ask again.
    simulated_download download(simulated_file(100 * MiB), {{10 * MiB}});
    ASSERT_TRUE(download.run_until(11'000));
    EXPECT_EQ(download.requests(), 1u);
}

TEST(simulated_download, silent_pipes_do_not_hold_up_the_end) {
    // The third link alone needs 8 s for the file, so the shares of the two silent ones must pass
    // to it with less than 2 s lost.
    simulated_download download(simulated_file(32 * MiB), {{0}, {0}, {4 * MiB}});
    EXPECT_TRUE(download.run_until(10'000));
}

TEST(simulated_download, ends_whatever_the_sizes_holes_and_failures) {
    for (std::uint32_t seed = 0; seed < 300; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        // The limit must not be 0. The smallest speed limit below is 4 MiB >> 11, which is 2048.
        const auto below = [&](std::uint64_t limit) { return static_cast<std::uint32_t>(random() % limit); };
        // Draws the magnitude first and the size second, so that tiny files are as common as large
        // ones. The result lies between 1 byte and 16 MiB.
        const auto any_size = [&] { return 1 + below(1u << below(25)); };

        // This link has a fixed speed and never breaks, so each download can end whatever the
        // others do. They may even draw a speed of 0.
        std::vector<simulated_link> links{{MiB}};
        for (std::uint32_t more = below(14); more > 0; --more)
            links.push_back({below(4 * MiB >> below(12)), below(300), below(2) * below(MiB)});
        std::ranges::shuffle(links, random);

        const std::uint32_t size = any_size();
        simulated_file file(size);
        // The inner + 1 keeps the limit above 0 for files of fewer than 20 bytes. Holes may
        // overlap.
        for (std::uint32_t holes = below(20); holes > 0; --holes)
            file.set_downloaded(range(below(size), 1 + below(size / 20 + 1)));
        simulated_download download(std::move(file), links, 20);
        // The clock runs on after a change of file. As the change comes before 3 s, the new file
        // still has 27 s until the last deadline.
        if (!download.run_until(below(3000)) && below(2) == 0)
            download.change_file(simulated_file(any_size()));
        // The first link alone needs up to 16 s.
        ASSERT_TRUE(download.run_until(30'000));
    }
}

// Servers at 8, 4, 2 and 0.25 MiB/s send 512 MiB.
TEST(simulated_download, several_servers_are_as_fast_as_they_are_together) {
    // Applies the changes from left to right, and the order matters: second_lies has to come
    // before slowest_first, or it would hit the server of 2 MiB/s instead of the one of 4. Each
    // link gets its source number before any change, so the number stays with its server when the
    // list is reversed.
    const auto change = [](auto... changes) {
        std::vector<simulated_link> links;
        for (const std::uint32_t speed : {8 * MiB, 4 * MiB, 2 * MiB, MiB / 4})
            links.push_back({.speed = speed, .source = static_cast<int>(links.size())});
        (changes(links), ...);
        return links;
    };
    const auto far = [](auto& links) {
        for (simulated_link& link : links) link.round_trip = 100;
    };
    // In 18 s all four send 14.25 * 18 = 256.5 MiB. The other three need 40.88 s for the remaining
    // 255.5 MiB at 6.25 MiB/s, hence 58,880 ms.
    const auto fastest_dies = [](auto& links) { links[0].dies_at = 18'000; };
    // Nothing from this server counts, so the ideal is 512 MiB at 10.25 MiB/s, or 49,950 ms.
    const auto second_lies = [](auto& links) { links[1].lies_every = 1; };
    const auto slowest_first = [](auto& links) { std::ranges::reverse(links); };
    const struct {
        const char* name;
        std::vector<simulated_link> links;
        std::uint64_t ideal_time;
    } cases[] = {
        {"all sound", change(), 35'930},
        {"far away", change(far), 35'930},
        {"slowest first", change(slowest_first), 35'930},
        {"the fastest dies half-way", change(fastest_dies), 58'880},
        {"the second sends only wrong blocks", change(second_lies), 49'950},
        {"the same, slowest first", change(second_lies, slowest_first), 49'950},
    };
    for (const auto& [name, links, ideal] : cases) {
        SCOPED_TRACE(name);
        simulated_download download(simulated_file(512 * MiB, MiB), links);
        EXPECT_TRUE(download.run_until(ideal * 103 / 100));
        // Wrong blocks count here as well, since their bytes must come again. The limit of 10.24
        // MiB has room for the five blocks of 1 MiB after which a liar is dropped.
        EXPECT_LT(download.received_twice(), 512 * MiB / 50);
        EXPECT_LT(download.requests(), 100u);
    }
}

// Sources of any speed that fail, fall silent, die, lie or have no ranges, around an honest origin. The
// environment may ask for more downloads than a test run should take.
TEST(simulated_download, an_honest_origin_is_enough) {
    const char* const wanted = std::getenv("SIMULATED_DOWNLOADS");
    const unsigned long count = wanted ? std::strtoul(wanted, nullptr, 10) : 300;
    for (std::uint32_t seed = 0; seed < count; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const auto below = [&](std::uint64_t limit) { return static_cast<std::uint32_t>(random() % limit); };
        // Gives 0, which means never, in three of four cases, and otherwise at least 1, so that a
        // chosen failure is not switched off by chance.
        const auto rarely = [&](std::uint64_t limit) { return below(4) == 0 ? 1 + below(limit) : 0; };

        // Kept in a variable because the number of links to the origin and the deadline depend on
        // it too.
        const bool with_ranges = below(8) != 0;
        std::vector<simulated_link> links{{.speed = MiB, .has_ranges = with_ranges}};
        // Numbers start at 1, as the origin is source 0 and must not share the blame for another's
        // wrong blocks.
        for (int source = 1 + static_cast<int>(below(5)); source > 0; --source)
            links.push_back({.speed = below(4 * MiB >> below(12)),
                             .round_trip = below(300),
                             .breaks_after = rarely(MiB),
                             .source = source,
                             .stalls_after = rarely(8 * MiB),
                             .dies_at = below(4) == 0 ? below(20'000) : ~std::uint64_t{0},
                             .lies_every = rarely(10),
                             .has_ranges = below(8) != 0});
        // Has to run before the shuffle, while the origin is still in front. The copies are
        // further connections to the same source 0.
        if (with_ranges)
            for (std::uint32_t more = below(3); more > 0; --more) links.push_back(links.front());
        std::ranges::shuffle(links, random);

        const std::uint32_t size = 1 + below(1u << below(25));
        // Blocks have 64 KiB to 1 MiB, so many of the files are smaller than a single block.
        simulated_download download(simulated_file(size, 64 * KiB << below(5)), links, 20);
        // The origin alone needs up to 16 s, and without ranges may have to start over for a wrong block.
        ASSERT_TRUE(download.run_until(with_ranges ? 30'000 : 60'000));
    }
}

} // namespace
} // namespace wendle
