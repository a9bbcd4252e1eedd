// Whole downloads in simulated time.
#include "simulated_download.h"

#include <gtest/gtest.h>

#include <random>

namespace wendle {
namespace {

using plugin_support::range;

constexpr std::uint32_t KiB = 1024, MiB = 1024 * KiB;
constexpr std::uint64_t GiB = 1024 * MiB;

// Returns the milliseconds that the links need together if none ever waits.
std::uint64_t ideal_time(std::uint64_t size, const std::vector<simulated_link>& links) {
    std::uint64_t speed = 0;
    for (const simulated_link& link : links) speed += link.speed;
    return size * 1000 / speed;
}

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
        simulated_download download(size, links, step);
        EXPECT_TRUE(download.run_until(ideal_time(size, links) * 105 / 100));
        EXPECT_LT(download.received_twice(), size / 100);
        EXPECT_LT(download.longest_idle_end(), download.now() / 25);
        EXPECT_LT(download.requests(), 100u);
    }
}

TEST(simulated_download, one_pipe_needs_one_request) {
    simulated_download download(100 * MiB, {{10 * MiB}});
    ASSERT_TRUE(download.run_until(11'000));
    EXPECT_EQ(download.requests(), 1u);
}

TEST(simulated_download, silent_pipes_do_not_hold_up_the_end) {
    simulated_download download(32 * MiB, {{0}, {0}, {4 * MiB}});
    EXPECT_TRUE(download.run_until(10'000));
}

TEST(simulated_download, ends_whatever_the_sizes_holes_and_failures) {
    for (std::uint32_t seed = 0; seed < 300; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const auto below = [&](std::uint64_t limit) { return static_cast<std::uint32_t>(random() % limit); };
        const auto any_size = [&] { return 1 + below(1u << below(25)); };

        std::vector<simulated_link> links{{MiB}};
        for (std::uint32_t more = below(14); more > 0; --more)
            links.push_back({below(4 * MiB >> below(12)), below(300), below(2) * below(MiB)});
        std::ranges::shuffle(links, random);

        const std::uint32_t size = any_size();
        simulated_download download(size, links, 20);
        for (std::uint32_t holes = below(20); holes > 0; --holes)
            download.set_downloaded(range(below(size), 1 + below(size / 20 + 1)));
        if (!download.run_until(below(3000)) && below(2) == 0) download.change_size(any_size());
        // The first link alone needs up to 16 s.
        ASSERT_TRUE(download.run_until(30'000));
    }
}

} // namespace
} // namespace wendle
