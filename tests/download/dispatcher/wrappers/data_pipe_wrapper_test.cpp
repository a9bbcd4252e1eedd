/*
 * Checks the rules by which a pipe is retried, reopened, scored and described. Retry waits are
 * tested on a bare retry_state, and the ranges through pipe_ranges::read_from. The other tests
 * start a fake download and act on its first pipe. Where time matters, settings lengthen the
 * limits and skip_time moves the clock to just before and just after them, so that the real time a
 * test takes does not decide it.
 */
#include "download/dispatcher/dispatcher_test.h"

namespace wendle {
namespace {

using pipe_wrapper = dispatcher_test;

TEST_F(pipe_wrapper, waits_longer_the_more_it_has_failed) {
    // Ten times the default waits, which leaves room for the real clock.
    use_settings({{"dispatch_config/retry_delay_base_factor", "50000"},
                  {"dispatch_config/same_nat_peer_retry_time", "40000"},
                  {"dispatch_config/min_exp_retry_internal", "70"},
                  {"dispatch_config/max_retry_internal", "600"}});
    // Failures double the wait, from 50 to 100 seconds, until the maximum of 600. An interval hint
    // in milliseconds is raised to the minimum of 70 seconds or held to 255. An origin's own
    // interval replaces the wait that 100 failures would give, yet even INT32_MAX ends at 600.
    // Without a longest wait, 100 failures lead to 1300.
    struct {
        int failures;
        retry_rules rules;
        std::uint64_t seconds;
    } const cases[] = {
        {3, {}, 50},
        {4, {}, 100},
        {100, {}, 600},
        {1, {.interval_hint = 1000}, 70},
        {1, {.interval_hint = 200'000}, 200},
        {1, {.interval_hint = 500'000}, 255},
        {100, {.origin = origin_retry{0, 30}}, 30},
        {1, {.origin = origin_retry{0, INT32_MAX}}, 600},
        {20, {.is_same_nat_peer = true}, 40},
        {100, {.has_longest_wait = false}, 1300},
    };
    for (const auto& [failures, rules, seconds] : cases) {
        SCOPED_TRACE(seconds);
        retry_state retry;
        // The failures take turns among the kinds 0 to 3; three failures are one each of 0, 1 and
        // 2.
        for (int n = 0; n < failures; ++n) retry.count(static_cast<failure_kind>(n % 4));
        retry.schedule_retry(rules);
        // For a wait of 50 seconds this checks at 35 and at 50. The gap of 15 seconds is what real
        // time may use up before the first check.
        skip_time((seconds - 15) * 1000);
        EXPECT_FALSE(retry.due());
        skip_time(15'000);
        EXPECT_TRUE(retry.due());
    }
}

TEST_F(pipe_wrapper, is_reopened_after_a_silence_that_grows_each_time_though_data_comes_between) {
    use_settings({{"dispatch_config/max_recv_data_internal_http", "50"},
                  {"dispatch_config/max_recv_data_internal_ftp", "100"}});
    for (const auto& [kind, limit] : {std::pair(kind_https, 50'000), std::pair(kind_ftp, 100'000)}) {
        fake_download download(MiB);
        download.origin->kind = kind;
        download.start();
        int opens = 1;
        // The silence allowed is one, two and then three times the limit, and stays there. For
        // HTTPS that is 50, 100, 150 and 150 seconds.
        for (const int times : {1, 2, 3, 3}) {
            skip_time(times * limit - 15'000);
            download.bridge->run_pass();
            EXPECT_EQ(download.pipe(0).opens, opens);
            // Ends one millisecond past the limit.
            skip_time(15'001);
            download.bridge->run_pass();
            EXPECT_EQ(download.pipe(0).opens, ++opens);
            // One byte ends the silence, but must not bring the next limit back to its first
            // length.
            download.serve(1);
        }
    }
}

TEST_F(pipe_wrapper, a_pause_does_not_count_as_silence_once_it_is_over) {
    use_settings({{"dispatch_config/max_recv_data_internal_http", "50"}});
    fake_download download(MiB);
    download.start();
    download.pipe(0).paused = true;
    // Twice the limit of 50 seconds. One pass falls within the pause and one after it, and neither
    // may reopen the pipe.
    skip_time(100'000);
    download.pass_period();
    download.pipe(0).paused = false;
    download.pass_period();
    EXPECT_EQ(download.pipe(0).opens, 1);
}

TEST_F(pipe_wrapper, every_failure_halves_the_score) {
    // Two failures turn 1800 into 450. After 32 the score must be 0, a case that a plain shift of
    // a 32-bit number by 32 would not cover. By level, 105 after one failure means 210 before it.
    struct {
        bool by_level;
        std::int32_t speed_hint;
        int failures;
        std::uint32_t score;
    } const cases[] = {
        {false, -1, 0, 1800},      {false, -1, 2, 450}, {false, -1, 32, 0},
        {false, 102'400, 0, 2560}, {true, -1, 1, 105},
    };
    for (const auto& [by_level, speed_hint, failures, score] : cases) {
        use_settings({{"dispatch_config/use_new_global_dispatcher_strategy", by_level ? "1" : "0"}});
        fake_download download(MiB);
        download.start();
        download.origin->speed_hint = speed_hint;
        download.origin->level = 3;
        const auto wrapper = download.wrapper_of(download.pipe(0));
        for (int n = 0; n < failures; ++n) wrapper->charge_retry();
        EXPECT_EQ(wrapper->compute_score(), score);
    }
}

TEST_F(pipe_wrapper, reports_the_first_assigned_range_up_to_the_end_of_the_file) {
    // Ranges are a position and a length, so {10, 90} ends at byte 100. With a file size of 0 the
    // range stays open. It also stays open if it starts beyond the end, where 100 - 200 would wrap
    // around.
    struct {
        range_queue assigned;
        std::uint64_t file_size;
        range reported;
    } const cases[] = {
        {range(10, range::open), 0, {10, range::open}},
        {range(10, range::open), 100, {10, 90}},
        {range(200, range::open), 100, {200, range::open}}, // the file has shrunk
        {plugin_support::range_list{{0, 10}, {20, range::open}}, 100, {0, 10}},
    };
    fake_download download(MiB);
    download.start();
    for (const auto& [assigned, file_size, reported] : cases) {
        download.pipe(0).assigned = assigned;
        EXPECT_EQ(pipe_ranges::read_from(download.pipe(0), file_size).assigned, reported);
    }
}

} // namespace
} // namespace wendle
