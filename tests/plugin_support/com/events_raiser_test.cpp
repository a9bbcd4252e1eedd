#include "plugin_support/com/events_raiser.h"

#include "platform/com/com_object.h"

#include <functional>
#include <gmock/gmock.h>

namespace {

using platform::com_object;
using platform::make_object;
using testing::ElementsAre;

struct IBell : IUnknown {
    static constexpr guid iid = "{0D7C3C5E-52E1-4B0E-9A3C-6C1C8B1E7A03}"_guid;
    virtual HRESULT OnRing(std::int32_t times) = 0;
};

class tower : public plugin_support::CEventsRaiser<IBell> {
public:
    void ring(std::int32_t times) { raise(&IBell::OnRing, times); }
};

class listener : public com_object<IBell> {
public:
    explicit listener(std::function<void(std::int32_t)> callback) : callback_(std::move(callback)) {}
    HRESULT OnRing(std::int32_t times) override { return callback_(times), E_FAIL; }

private:
    std::function<void(std::int32_t)> callback_;
};

TEST(events_raiser, keeps_each_sink_once_and_in_order) {
    tower bells;
    std::vector<int> received;
    const auto first = make_object<listener>([&](int times) { received.push_back(times); });
    const auto second = make_object<listener>([&](int times) { received.push_back(-times); });
    EXPECT_EQ(bells.Advise(first.get()), S_OK);
    EXPECT_EQ(bells.Advise(second.get()), S_OK);
    EXPECT_EQ(bells.Advise(first.get()), E_UNEXPECTED);
    bells.ring(3);
    EXPECT_EQ(bells.Unadvise(first.get()), S_OK);
    EXPECT_EQ(bells.Unadvise(first.get()), E_UNEXPECTED);
    bells.ring(4);
    EXPECT_THAT(received, ElementsAre(3, -3, -4));
}

// The raiser holds the second sink's only reference, and the first sink makes it release that.
TEST(events_raiser, allows_adding_and_removing_sinks_while_it_raises) {
    tower bells;
    std::vector<int> received;
    IBell* leaving = nullptr;
    const auto late = make_object<listener>([&](int times) { received.push_back(times * 100); });
    bells.Advise(make_object<listener>([&](int) {
                     bells.Unadvise(leaving);
                     bells.Advise(late.get());
                 }).get());
    {
        const auto second = make_object<listener>([&](int times) { received.push_back(times); });
        bells.Advise(leaving = second.get());
    }
    bells.ring(1);
    bells.ring(2);
    EXPECT_THAT(received, ElementsAre(1, 200));
}

} // namespace
