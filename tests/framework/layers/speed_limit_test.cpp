#include "framework/layers/speed_limit.h"

#include "platform/threads/clock.h"

#include <gtest/gtest.h>

namespace framework {
namespace {

using platform::make_object;

struct answer {
    std::uint32_t granted;
    std::uint32_t wait;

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
        answer got{};
        EXPECT_EQ(limit.Request(wanted, &got.granted, &got.wait), S_OK);
        return got;
    }

    com_ptr<CSpeedLimit> make(std::uint32_t bytes_per_second) {
        const auto made = make_object<CSpeedLimit>();
        made->SetLimit(bytes_per_second);
        return made;
    }

private:
    const std::uint64_t before_ = platform::tick64();
    std::uint64_t now_ = 1'000'000'000;
};

TEST_F(speed_limit, grants_a_quarter_plus_the_shortfall) {
    const auto limit = make(4000);
    EXPECT_EQ(ask(*limit, 1500), (answer{1500, 0}));
    EXPECT_EQ(ask(*limit, 1500), (answer{500, 0})); // 2000 without any traffic
    EXPECT_EQ(ask(*limit, 1), (answer{0, 125}));
    for (int quarter = 0; quarter < 10; ++quarter) {
        next_quarter();
        limit->AddBytes(1000);
    }
    EXPECT_EQ(ask(*limit, 5000), (answer{1000, 0}));
    std::uint32_t speed = 0;
    limit->GetSpeed(&speed);
    EXPECT_EQ(speed, 4000u);
}

TEST_F(speed_limit, handles_extreme_limits) {
    EXPECT_EQ(ask(*make(ISpeedLimit::unlimited), 0xFFFFFFFF), (answer{0xFFFFFFFF, 0}));
    EXPECT_EQ(ask(*make(0), 1), (answer{0, 125}));
    EXPECT_EQ(ask(*make(0xFFFFFFFE), 0xFFFFFFFF), (answer{0x7FFFFFFF, 0}));
}

TEST_F(speed_limit, asks_its_parent_first) {
    const auto parent = make(1000), child = make(400);
    EXPECT_EQ(child->SetParent(parent.get()), S_OK);
    EXPECT_EQ(ask(*child, 300), (answer{200, 0}));
    EXPECT_EQ(ask(*parent, 500), (answer{200, 0})); // 300 stay charged
    next_quarter();
    EXPECT_EQ(ask(*parent, 500), (answer{500, 0}));
    EXPECT_EQ(ask(*child, 100), (answer{0, 125}));
    child->SetParent(nullptr);
    EXPECT_EQ(ask(*child, 200), (answer{200, 0})); // its own budget was not touched
    com_ptr<ISpeedLimit> none;
    EXPECT_EQ(child->GetParent(none.out()), E_NOINTERFACE);
}

} // namespace
} // namespace framework
