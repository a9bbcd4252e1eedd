#include "download/service/download_fixture.h"

namespace ferrant {
namespace {

using many_tasks = download_fixture;

// Together they need more connections than `max_pipe_on_same_host`, which does not bind an origin.
TEST_F(many_tasks, run_at_once_from_one_server) {
    std::vector<com_ptr<IP2spTask6>> tasks;
    std::vector<com_ptr<ISpeedLimit>> limits;
    for (int n = 0; n < 12; ++n) {
        tasks.push_back(client.open(order(std::to_string(n))));
        limits.push_back(limit_speed(*tasks.back(), 4000));
        tasks.back()->Start();
    }
    for (const auto& task : tasks) wait_until([&] { return info_of(*task).received_bytes > 0; });
    for (const auto& limit : limits) limit->SetLimit(ISpeedLimit::unlimited);
    for (std::size_t n = 0; n < tasks.size(); ++n) {
        EXPECT_EQ(client.wait_for_end(tasks[n].get()), EXIT_COMPLETED);
        EXPECT_TRUE(has_arrived(std::to_string(n)));
    }
}

} // namespace
} // namespace ferrant
