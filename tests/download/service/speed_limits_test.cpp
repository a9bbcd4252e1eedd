#include "download/service/download_fixture.h"
#include "platform/threads/clock.h"

namespace ferrant {
namespace {

// A busy machine only makes a download slower, so these tests have no upper bound for its time.
class speed_limits : public download_fixture {
protected:
    static constexpr std::uint32_t speed = 800'000; // 2.5 s for the file, less what a limit grants at once
    static constexpr std::uint32_t least_ms = 1400;

    void set_user_limit(std::uint32_t limit) {
        com_ptr<ISpeedLimit> user;
        client.host()->QueryObject(SID_DownloadSpeedLimit, user.out_void());
        user->SetLimit(limit);
    }
    std::uint32_t milliseconds_of(const com_ptr<IP2spTask6>& task) {
        const std::uint32_t start = platform::tick();
        EXPECT_EQ(client.run(task), EXIT_COMPLETED);
        EXPECT_TRUE(has_arrived());
        return platform::tick() - start;
    }
};

TEST_F(speed_limits, that_of_a_task_holds) {
    const com_ptr<IP2spTask6> task = client.open(order());
    limit_speed(*task, speed);
    EXPECT_GE(milliseconds_of(task), least_ms);
}

TEST_F(speed_limits, that_of_the_user_holds_for_a_task_without_one) {
    set_user_limit(speed);
    EXPECT_GE(milliseconds_of(client.open(order())), least_ms);
}

} // namespace
} // namespace ferrant
