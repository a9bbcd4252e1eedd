/*
 * Gives two pipes of one origin known speeds, removes the first two wrappers, and checks which
 * figures the resource still remembers.
 */
#include "download/dispatcher/dispatcher_test.h"

namespace wendle {
namespace {

using resource = dispatcher_test;

TEST_F(resource, keeps_the_peaks_of_pipes_that_it_has_shed_and_does_not_replace_them) {
    fake_download download(64 * MiB);
    download.start();
    download.serve(1);
    resource_wrapper& origin = download.wrapper_of(download.pipe(0))->resource();
    EXPECT_EQ(origin.refresh_aggregates().max_speed, unknown_speed);

    skip_time(6000);
    download.pipe(0).deliver(500'000);
    download.pipe(4).deliver(50'000);
    for (const auto& pipe : origin.pipes()) pipe->update_speeds();
    // Over the window of five seconds, 500'000 / 5 + 50'000 / 5 = 110'000.
    EXPECT_EQ(origin.refresh_aggregates().total_speed, 110'000);

    origin.remove_pipe_wrappers({origin.pipes()[0], origin.pipes()[1]});
    const resource_aggregates left = origin.refresh_aggregates();
    // Only the slower pipe counts here, while the best and peak speeds still come from the removed
    // one.
    EXPECT_EQ(left.max_speed, 10'000);
    EXPECT_EQ(left.best_speed, 100'000);
    EXPECT_EQ(left.peak_speed, 100'000);
    // Removing pipes does not make room for new ones.
    EXPECT_FALSE(origin.can_open_more());
}

} // namespace
} // namespace wendle
