// The normal dispatcher behind a real bridge.
#include "download/dispatcher/dispatcher_test.h"

namespace wendle {
namespace {

using normal_dispatcher = dispatcher_test;

TEST_F(normal_dispatcher, reopens_a_silent_pipe_unless_it_must_stay_open) {
    fake_download download(MiB);
    download.start();
    fake_pipe& pipe = download.pipe(0);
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

TEST_F(normal_dispatcher, gives_the_ranges_of_a_silent_pipe_to_another_in_the_same_pass) {
    fake_download download(2 * MiB);
    download.start();
    download.pipe(1).connect();
    download.pipe(1).deliver(1);
    const range_queue silent_part = download.pipe(0).assigned;
    skip_time(60'000);
    download.pipe(1).deliver();
    EXPECT_EQ(download.pipe(1).assigned, silent_part);
}

TEST_F(normal_dispatcher, follows_the_task_s_priority_ranges_and_its_size) {
    fake_download download(MiB);
    download.start();
    download.task->priority = range(5000, 100);
    download.bridge->run_pass();
    EXPECT_EQ(download.pipe(0).assigned, range(5000, 100));

    download.task->file_size = 3000;
    download.task->missing = range(0, 3000);
    download.bridge->run_pass();
    EXPECT_EQ(download.pipe(0).assigned, range(0, 3000));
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
    }
    EXPECT_TRUE(download.task->complete());
}

} // namespace
} // namespace wendle
