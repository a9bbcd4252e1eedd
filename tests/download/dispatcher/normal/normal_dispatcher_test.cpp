// The normal dispatcher behind a real bridge.
#include "download/dispatcher/dispatcher_test.h"

namespace wendle {
namespace {

using normal_dispatcher = dispatcher_test;

TEST_F(normal_dispatcher, reopens_a_silent_pipe_unless_it_must_stay_open) {
    fake_download download(MiB);
    download.start();
    fake_pipe& pipe = download.pipe(0);
    // A paused pipe must stay open, so the first pass leaves the count at 1 despite 60 seconds
    // without data.
    pipe.paused = true;
    skip_time(60'000);
    download.bridge->run_pass();
    EXPECT_EQ(pipe.opens, 1);

    pipe.paused = false;
    skip_time(60'000);
    download.bridge->run_pass();
    EXPECT_EQ(pipe.opens, 2);
    pipe.connect();
    EXPECT_EQ(pipe.assigned, range::between(1, MiB));
}

TEST_F(normal_dispatcher, takes_neither_a_late_first_byte_nor_slow_data_nor_a_rest_for_silence) {
    // The waits below are chosen around this limit of 50 seconds: 80 is over it, 30 is under it,
    // and 30 + 30 = 60 is over it again.
    use_settings({{"dispatch_config/max_recv_data_internal_http", "50"}});
    fake_download download(MiB);
    download.bridge->AddResource(download.origin.get());
    fake_pipe& pipe = download.pipe(0);
    const auto opens_after = [&](std::uint64_t seconds) {
        skip_time(seconds * 1000);
        download.bridge->run_pass();
        return pipe.opens;
    };
    pipe.connect();
    EXPECT_EQ(opens_after(80), 1);
    // These waits add up to 90 seconds, but each byte starts the count again, so no gap is longer
    // than 30.
    for (int chunk = 0; chunk < 3; ++chunk) {
        pipe.deliver(1);
        EXPECT_EQ(opens_after(30), 1);
    }
    pipe.deliver();
    // The pipe has run out of work, so the 80 seconds that follow are rest. The pass at their end
    // gives it the missing bytes, and silence counts from there: 30 seconds are too few, 60 reopen
    // the pipe.
    download.task->missing = range(0, 100); // a write has failed
    EXPECT_EQ(opens_after(80), 1);
    EXPECT_EQ(opens_after(30), 1);
    EXPECT_EQ(opens_after(30), 2);
}

TEST_F(normal_dispatcher, counts_silence_as_a_failure) {
    fake_download download(MiB);
    download.bridge->SetOriginRetry(1, 0);
    download.start();
    skip_time(60'000);
    download.bridge->run_pass();
    EXPECT_TRUE(download.origin->abandoned);
}

TEST_F(normal_dispatcher, lets_a_pipe_read_on_only_into_the_range_of_one_that_was_measured_as_slower) {
    use_settings({{"dispatch_config/speed_calc_sample_count", "50"}});
    const struct {
        std::uint64_t first_bytes, second_bytes; // that the two pipes receive while they are measured
        bool reads_on;
    } cases[] = {{500'000, 1000, true}, {1000, 500'000, false}};
    for (const auto& [first_bytes, second_bytes, reads_on] : cases) {
        fake_download download(2 * MiB);
        download.start();
        download.serve(1);
        fake_pipe& first = download.pipe(0);
        skip_time(60'000);
        first.deliver(first_bytes);
        download.pipe(1).deliver(second_bytes);
        download.bridge->AddResource(download.origin.get()); // its step measures them

        // The first pipe reaches the end of its half, in a body that goes on.
        const std::uint64_t middle = first.assigned.span().end();
        // std::exchange leaves the pipe without work and passes its old ranges on to be
        // subtracted, so the half counts as downloaded. The end of the half has to be read before
        // this.
        download.task->missing.subtract(std::exchange(first.assigned, {}));
        first.position = middle;
        download.bridge->DispatchRanges(0, nullptr);
        // With 500,000 bytes against 1000 the first pipe takes over at the middle, where its body
        // stands. With the figures swapped it still gets one range, but from another position.
        EXPECT_EQ(first.assigned.span().pos() == middle, reads_on);
        EXPECT_EQ(first.assigned.ranges().size(), 1u);
    }
}

TEST_F(normal_dispatcher, gives_the_last_bytes_to_a_second_pipe_only_if_dispatching_is_enabled) {
    for (const bool enabled : {true, false}) {
        fake_download download(2 * MiB);
        download.start();
        download.bridge->SetDispatchMode(0, enabled);
        // Bytes 1 to 100 are all that is missing when the second pipe connects, so it can only
        // share them or go without.
        download.task->missing = range(1, 100);
        download.pipe(1).connect();
        EXPECT_EQ(download.pipe(1).assigned.contains(range(1, 100)), enabled);
    }
}

TEST_F(normal_dispatcher, finds_new_work_for_a_pipe_whose_ranges_the_task_names) {
    fake_download download(MiB);
    download.start();
    download.bridge->run_pass();
    const range small(10, 100), large(1000, 5000);
    download.task->missing = plugin_support::range_list{small, large};
    download.pipe(0).assigned = small;
    download.pipe(0).position = IDataPipe::no_position;
    // A plain pass keeps the pipe at its small range although a larger one is free. It moves to
    // the large one when DispatchRanges names the small one.
    download.bridge->run_pass();
    EXPECT_EQ(download.pipe(0).assigned, small);
    download.bridge->DispatchRanges(1, &small);
    EXPECT_EQ(download.pipe(0).assigned, large);
}

TEST_F(normal_dispatcher, divides_a_file_when_its_end_becomes_known) {
    // A size of 0 stands for one that is not known yet, and both pipes then get the same open
    // range.
    fake_download download(0);
    download.task->missing = range();
    const auto mirror = platform::make_object<fake_resource>(*download.task);
    download.bridge->AddResource(download.origin.get());
    download.bridge->AddResource(mirror.get());
    fake_pipe &first = download.pipe(0), &second = *mirror->pipes.front();
    for (fake_pipe* const pipe : {&first, &second}) {
        pipe->connect();
        EXPECT_EQ(pipe->assigned, range());
    }
    download.task->file_size = MiB;
    download.task->missing = range(0, MiB);
    download.bridge->run_pass();
    // The two checks need each other: parts that overlap could add up to MiB and still leave a
    // gap.
    EXPECT_EQ(first.assigned.total_length() + second.assigned.total_length(), MiB);
    EXPECT_FALSE(first.assigned.intersects(second.assigned));
}

TEST_F(normal_dispatcher, gives_the_ranges_of_a_silent_pipe_to_another_in_the_same_pass) {
    fake_download download(2 * MiB);
    download.start();
    download.pipe(1).connect();
    download.pipe(1).deliver(1);
    const range_queue silent_part = download.pipe(0).assigned;
    skip_time(60'000);
    // No run_pass follows, so the delivery itself must lead to the pass that gives up the silent
    // pipe and hands on its ranges. It comes after the wait, so that the second pipe is not silent
    // too.
    download.pipe(1).deliver();
    EXPECT_EQ(download.pipe(1).assigned, silent_part);
}

TEST_F(normal_dispatcher, follows_the_task_s_priority_ranges_and_its_size) {
    fake_download download(MiB);
    download.start();
    download.task->priority = range(5000, 100);
    download.bridge->run_pass();
    EXPECT_EQ(download.pipe(0).assigned, range(5000, 100));

    // The file now ends before the priority range at 5000, so the pipe goes back to the start of
    // the file.
    download.task->file_size = 3000;
    download.task->missing = range(0, 3000);
    download.bridge->run_pass();
    EXPECT_EQ(download.pipe(0).assigned, range(0, 3000));
}

TEST_F(normal_dispatcher, asks_the_task_who_may_correct_a_block_and_what_it_has_of_it) {
    fake_download download(MiB);
    const auto mirror = platform::make_object<fake_resource>(*download.task, "mirror", false);
    download.start();
    download.bridge->AddResource(mirror.get());
    fake_pipe& of_origin = download.pipe(0);
    fake_pipe& of_mirror = *mirror->pipes.at(0);
    of_mirror.connect();

    of_origin.assigned = of_mirror.assigned = {};
    download.task->missing = download.task->wrong_block = range(1000, 500);
    download.task->blamed = mirror.get();
    download.task->corrected = range(1000, 200);
    download.bridge->run_pass();
    // The block covers bytes 1000 to 1499 and its first 200 are corrected already, so 300 bytes
    // from 1200 remain. The mirror is blamed for the block and gets none of it, though it is idle.
    EXPECT_EQ(of_origin.assigned, range(1200, 300));
    EXPECT_EQ(of_mirror.assigned, range_queue());
}

TEST_F(normal_dispatcher, completes_a_download_with_absurd_settings) {
    use_settings({{"normal_dispatcher/min_divide_len", "0"},
                  {"normal_dispatcher/additional_connect_time", "-1"},
                  {"normal_dispatcher/max_dispatch_server_pipe_count", "0"}});
    fake_download download(8 * MiB + 1);
    download.start();
    // One pipe halves the ranges of the others, down to single bytes.
    for (int round = 0; round < 1000 && !download.task->complete(); ++round) {
        download.serve(1);
        download.pipe(0).deliver();
        download.bridge->run_pass(); // each serves one idle pipe
    }
    // The loop ends after 1000 rounds at the latest, so a dispatcher that makes no progress fails
    // here instead of hanging.
    EXPECT_TRUE(download.task->complete());
}

} // namespace
} // namespace wendle
