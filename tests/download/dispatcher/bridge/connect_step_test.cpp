/*
 * Checks how many pipes the bridge opens, when it opens a failed one again and when it gives up a
 * pipe or a whole resource. Pipe events such as a first byte drive some of the tests without a
 * timer; others need pass_period, which moves the clock by two seconds and runs a pass. The
 * expected numbers come from several limits that act together: file size, the resource's own
 * allowance, the task's thread count and the count per host.
 */
#include "download/dispatcher/dispatcher_test.h"

namespace wendle {
namespace {

using stage = fake_pipe::stage;
using connect_step = dispatcher_test;

// No pass_period is called here, so the pipes must be opened and given work by events alone. The
// cases show a second pipe from 2 MiB on, five as the most, and one where the server does not
// serve ranges.
TEST_F(connect_step, a_download_that_goes_well_needs_no_timer) {
    struct {
        std::uint64_t size;
        bool serves_ranges;
        std::size_t pipes;
    } const cases[] = {
        {1, true, 1},        {10'000, true, 1},     {2 * MiB - 1, true, 1}, {2 * MiB, true, 2},
        {64 * MiB, true, 5}, {5120 * MiB, true, 5}, {64 * MiB, false, 1},
    };
    for (const auto& [size, serves_ranges, pipes] : cases) {
        SCOPED_TRACE(size);
        fake_download download(size);
        download.origin->serves_ranges = serves_ranges;
        download.start();
        EXPECT_EQ(download.origin->pipes.size(), pipes);
        // Even a single pipe finishes within the 100 rounds: for 10,000 bytes each round brings up
        // to 157, and 64 rounds cover 10,048.
        for (int round = 0; round < 100 && !download.task->complete(); ++round) download.serve(size / 64 + 1);
        EXPECT_TRUE(download.task->complete());
        for (const auto& pipe : download.origin->pipes) EXPECT_EQ(pipe->opens, 1);
    }
}

TEST_F(connect_step, opens_nothing_for_a_whole_file_and_no_more_while_a_pipe_brings_nothing) {
    fake_download whole(MiB);
    whole.task->learn_size();
    // Nothing is missing and the size is known, so adding the origin must not create a pipe.
    whole.task->missing.clear();
    whole.bridge->AddResource(whole.origin.get());
    EXPECT_EQ(whole.origin->pipes.size(), 0u);

    fake_download download(64 * MiB);
    // With two allowed at first, pipe 1 exists but has brought no data when the allowance rises to
    // five. Connecting it is not enough; its first byte releases the other three.
    download.origin->mode_value = 2;
    download.start();
    download.origin->mode_value = 5;
    download.pipe(1).connect();
    download.pass_period();
    EXPECT_EQ(download.origin->pipes.size(), 2u);
    download.pipe(1).deliver(1);
    EXPECT_EQ(download.origin->pipes.size(), 5u);
}

TEST_F(connect_step, a_failed_pipe_is_opened_again_after_the_wait) {
    fake_download download(MiB);
    download.bridge->SetOriginRetry(0, 50);
    download.start();
    download.pipe(0).fail();
    EXPECT_EQ(download.wrapper_of(download.pipe(0))->idle_cause(), pipe_idle_cause::data_failed);
    download.pass_period();
    // Only two of the 50 seconds have passed, so the pipe has to stay closed.
    EXPECT_EQ(download.pipe(0).now, stage::closed);

    skip_time(50'000);
    download.pass_period();
    download.pipe(0).connect();
    // The byte from start() is not requested again, so the range begins at 1.
    EXPECT_EQ(download.pipe(0).assigned, range::between(1, MiB));
}

TEST_F(connect_step, a_dead_server_makes_its_resource_fail) {
    struct {
        bool origin;
        HRESULT open_result;
        int tries;
    } const cases[] = {{true, S_OK, 35}, {false, S_OK, 15}, {true, E_FAIL, 35}};
    // An origin gets 35 tries and another resource 15. When Open itself fails the pipe stays
    // closed and fail() does nothing, so the bridge has to count those results by itself.
    for (const auto& [origin, open_result, tries] : cases) {
        fake_download download(MiB);
        const auto resource = platform::make_object<fake_resource>(*download.task, "dead", origin);
        resource->open_result = open_result;
        download.bridge->AddResource(resource.get());
        // Held because the pipe leaves the resource's list before its opens are last of interest.
        const com_ptr<fake_pipe> pipe = resource->pipes.at(0);
        for (int period = 0; period < 1000 && !resource->abandoned; ++period) {
            pipe->fail();
            download.pass_period();
        }
        EXPECT_TRUE(resource->abandoned);
        EXPECT_EQ(pipe->opens, tries);
        // A further pass takes the pipe away, but the abandoned resource stays listed in the
        // bridge.
        download.pass_period();
        EXPECT_EQ(resource->pipes.size(), 0u);
        std::uint32_t listed = 0;
        download.bridge->GetResourceCount(&listed);
        EXPECT_EQ(listed, 1u);
    }
}

TEST_F(connect_step, data_clears_the_failures) {
    fake_download download(MiB);
    download.bridge->SetOriginRetry(2, 0);
    download.start();
    // Five cuts exceed the limit of two, but the byte after each one resets the count. The first
    // open and five more make six.
    for (int cut = 0; cut < 5; ++cut) {
        download.pipe(0).fail();
        download.pass_period();
        download.serve(1);
    }
    EXPECT_EQ(download.pipe(0).opens, 6);
}

TEST_F(connect_step, a_resource_outlives_a_hopeless_pipe_while_it_has_another) {
    fake_download download(2 * MiB);
    // With a limit of one, a single failure makes pipe 1 hopeless. Adding the known origin again
    // gets it removed without a timer.
    download.bridge->SetOriginRetry(1, 0);
    download.start();
    download.pipe(1).fail();
    download.bridge->AddResource(download.origin.get());
    EXPECT_EQ(download.origin->pipes.size(), 1u);
    EXPECT_FALSE(download.origin->abandoned);
}

TEST_F(connect_step, many_failures_leave_room_for_one_pipe) {
    fake_download download(64 * MiB);
    download.bridge->AddResource(download.origin.get());
    // With 0 as the limit the pipe is still there after 40 failures, where the default would have
    // given up at 35.
    download.bridge->SetOriginRetry(0, 0);
    for (int failure = 0; failure < 40; ++failure) {
        download.pipe(0).fail();
        download.pass_period();
    }
    download.bridge->RemovePipe(&download.pipe(0)); // as after a redirect
    download.start();
    EXPECT_EQ(download.origin->pipes.size(), 1u);
}

TEST_F(connect_step, no_limit_keeps_a_task_from_its_first_pipe) {
    for (const char* const key :
         {"origninal_default_thread_count", "max_pipe_on_same_host", "max_pipe_count"})
        for (const char* const limit : {"0", "-1"}) {
            // The download of the previous turn is destroyed by now, so no bridge exists while the
            // singletons are replaced.
            use_settings({{std::string("dispatch_config/") + key, limit}});
            fake_download download(64 * MiB);
            download.bridge->AddResource(download.origin.get());
            download.serve(1);
            EXPECT_EQ(download.origin->pipes.size(), 1u) << key << " = " << limit;
        }
}

TEST_F(connect_step, pipes_without_work_go_after_five_steps_except_the_last) {
    fake_download download(64 * MiB);
    download.start();
    while (!download.task->complete()) download.serve(MiB);
    download.serve(range::open); // what overlapped
    for (int step = 0; step < 4; ++step) download.pass_period();
    EXPECT_EQ(download.origin->pipes.size(), 5u);
    // The fifth idle pass removes four pipes at once, and the nine after it must leave the last
    // one alone.
    for (int step = 0; step < 10; ++step) {
        download.pass_period();
        ASSERT_EQ(download.origin->pipes.size(), 1u);
    }
    EXPECT_EQ(download.pipe(0).opens, 1); // resting is no stall
}

TEST_F(connect_step, the_origin_is_limited_by_its_task_and_other_resources_by_their_host) {
    // An allowance of 50 keeps the resource itself from being the limit. One byte must arrive
    // first, because a resource that has not answered allows a single pipe.
    const auto pipes_of = [](fake_download& download, fake_resource& resource) {
        resource.mode_value = 50;
        download.bridge->AddResource(&resource);
        if (resource.pipes.empty()) return std::size_t{0};
        resource.pipes[0]->connect();
        resource.pipes[0]->deliver(1);
        return resource.pipes.size();
    };
    fake_download few(64 * MiB), many(64 * MiB), mirrored(64 * MiB);
    const auto mirror = platform::make_object<fake_resource>(*mirrored.task, "origin", false);
    few.bridge->SetOriginThreadCount(3);
    many.bridge->SetOriginThreadCount(20);
    // The order matters, as all three share one host. The origins take 3 and 10 pipes, 13 in all,
    // which leaves the mirror none of the host's ten. Once the second bridge is gone, 10 - 3 = 7
    // are free.
    EXPECT_EQ(pipes_of(few, *few.origin), 3u);
    EXPECT_EQ(pipes_of(many, *many.origin), 10u);
    EXPECT_EQ(pipes_of(mirrored, *mirror), 0u);
    many.bridge = nullptr;
    EXPECT_EQ(pipes_of(mirrored, *mirror), 7u);
}

} // namespace
} // namespace wendle
