/*
 * Checks how CSpeedLimit shares out bytes over time, without a frame or a socket. The fixture
 * keeps its own time and sets the tick back to it before each question, so the real duration of a
 * step does not count. Tests move on by quarters of a second, ask for bytes and report traffic
 * with AddBytes.
 */
#include "framework/layers/speed_limit.h"

#include "platform/threads/clock.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace framework {
namespace {

using platform::make_object;

struct answer {
    std::uint32_t granted;
    bool waits;

    bool operator==(const answer&) const = default;
};

// Before every step the clock is reset to the start of a quarter of a second.
class speed_limit : public testing::Test {
protected:
    speed_limit() { next_quarter(); }
    ~speed_limit() override { platform::set_tick64(before_); }

    void next_quarter() { platform::set_tick64(now_ += 250); }

    answer ask(ISpeedLimit& limit, std::uint32_t wanted) {
        platform::set_tick64(now_);
        std::uint32_t granted = 0, wait = 0;
        EXPECT_EQ(limit.Request(wanted, &granted, &wait), S_OK);
        EXPECT_LT(wait, 250u); // or it would miss a quarter
        return {granted, wait != 0};
    }

    com_ptr<CSpeedLimit> make(std::uint32_t bytes_per_second) {
        const auto made = make_object<CSpeedLimit>();
        made->SetLimit(bytes_per_second);
        return made;
    }

private:
    const std::uint64_t before_ = platform::tick64();
    // A multiple of 250, so that each step lands on the start of a quarter.
    std::uint64_t now_ = 1'000'000'000;
};

TEST_F(speed_limit, grants_a_quarter_plus_the_shortfall) {
    const auto limit = make(4000);
    EXPECT_EQ(ask(*limit, 1500), (answer{1500, false}));
    EXPECT_EQ(ask(*limit, 1500), (answer{500, false})); // 2000 without any traffic
    EXPECT_EQ(ask(*limit, 1), (answer{0, true}));
    // At 4000 bytes per second a quarter is worth 1000. Ten quarters with that much traffic leave
    // no shortfall, so only 1000 are granted afterwards instead of the 2000 of the start.
    for (int quarter = 0; quarter < 10; ++quarter) {
        next_quarter();
        limit->AddBytes(1000);
    }
    EXPECT_EQ(ask(*limit, 5000), (answer{1000, false}));
    std::uint32_t speed = 0;
    limit->GetSpeed(&speed);
    EXPECT_EQ(speed, 4000u);
}

TEST_F(speed_limit, handles_extreme_limits) {
    EXPECT_EQ(ask(*make(ISpeedLimit::unlimited), 0xFFFFFFFF), (answer{0xFFFFFFFF, false}));
    EXPECT_EQ(ask(*make(0), 1), (answer{0, true}));
    // Without traffic the grant is half a second's worth, here half of 0xFFFFFFFE, which must come
    // out without overflow.
    EXPECT_EQ(ask(*make(0xFFFFFFFE), 0xFFFFFFFF), (answer{0x7FFFFFFF, false}));
}

// Every caller would take all that it can get, and asks again exactly when it is told to.
TEST_F(speed_limit, lets_no_caller_go_without_for_long) {
    const auto limit = make(20'000);
    struct caller {
        std::uint64_t asks_at, served_at;
    };
    const std::uint64_t start = platform::tick64(), end = start + 600'000;
    std::vector<caller> callers;
    for (std::uint64_t offset = 0; offset < 100; offset += 20) callers.push_back({start + offset, start});

    std::uint64_t total = 0;
    // Time jumps to whichever caller asks next, so ten minutes are played through without waiting.
    for (std::uint64_t now = start; now < end;) {
        caller& next = *std::ranges::min_element(callers, {}, &caller::asks_at);
        now = next.asks_at;
        ASSERT_LT(now - next.served_at, 20'000u);
        platform::set_tick64(now);
        std::uint32_t granted = 0, wait = 0;
        limit->Request(16'384, &granted, &wait);
        limit->AddBytes(granted);
        total += granted;
        next.asks_at += wait;
        if (granted != 0) next.served_at = now;
    }
    // The 600 are the seconds played, and the average may be off by a tenth.
    EXPECT_NEAR(total / 600, 20'000, 2000);
}

TEST_F(speed_limit, asks_its_parent_first) {
    const auto parent = make(1000), child = make(400);
    EXPECT_EQ(child->SetParent(parent.get()), S_OK);
    // The parent grants all 300 out of its 500, but the child's own half second at 400 is only
    // 200.
    EXPECT_EQ(ask(*child, 300), (answer{200, false}));
    EXPECT_EQ(ask(*parent, 500), (answer{200, false})); // 300 stay charged
    next_quarter();
    EXPECT_EQ(ask(*parent, 500), (answer{500, false}));
    // The parent has just given away its 500, so the child gets nothing, although it has 200 of
    // its own.
    EXPECT_EQ(ask(*child, 100), (answer{0, true}));
    child->SetParent(nullptr);
    EXPECT_EQ(ask(*child, 200), (answer{200, false})); // its own budget was not touched
    com_ptr<ISpeedLimit> none;
    EXPECT_EQ(child->GetParent(none.out()), E_NOINTERFACE);
}

} // namespace
} // namespace framework
