/*
 * Checks timers on two levels: timer_manager alone, and then SetTimer and its counterparts through
 * a running frame. The manager's tests set the tick themselves, so minutes pass without waiting,
 * and nothing fires until they call fire_first. Each named_timer adds its letter to a shared
 * string, which therefore shows the order of firing. The frame's tests run on the real clock and
 * get their callbacks on the frame thread.
 */
#include "framework/frame/timer_manager.h"
#include "framework/started_frame.h"
#include "platform/threads/clock.h"
#include "platform/threads/wait.h"

#include <future>
#include <thread>

namespace framework {
namespace {

using platform::make_object;
using testing::ElementsAre;

// Changes the timers' tick, and restores it afterwards.
class borrowed_clock {
public:
    // The old tick is saved before this body runs, because member initializers come first.
    explicit borrowed_clock(std::uint64_t tick) { platform::set_tick64(tick); }
    ~borrowed_clock() { platform::set_tick64(before_); }

private:
    const std::uint64_t before_ = platform::tick64();
};

constexpr std::uint64_t wrap = std::uint64_t{1} << 32; // of the 32-bit tick
constexpr std::uint32_t minute = 60'000;               // longer than any test runs

struct named_timer : timeout_handler {
    named_timer(timer_manager& manager, std::string& fired, char name)
        : manager(manager), fired(fired), name(name) {}
    // A timer may still be set when its test ends, as d is in the first one. The manager must
    // outlive it, so tests declare the manager first.
    ~named_timer() { manager.kill_timer(*this); }
    void on_timeout() override { fired += name; }

    timer_manager& manager;
    std::string& fired;
    char name;
};

// fire_first returns 0 when it has fired a timer, and otherwise the time until the next one, or
// infinite if none is set. So the loop ends when nothing more is due.
void fire_due(timer_manager& timers) {
    while (timers.fire_first() == 0) {
    }
}

TEST(timer_manager, fires_by_due_time_across_the_wrap_of_the_tick) {
    // The tick starts one minute before the wrap. That makes c due 30 seconds before it, and b, a
    // and d due 1, 2 and 4 minutes after it. Compared as plain 32-bit numbers, c would come last
    // instead of first.
    const borrowed_clock clock(wrap - minute);
    timer_manager timers;
    std::string fired;
    named_timer a(timers, fired, 'a'), b(timers, fired, 'b'), c(timers, fired, 'c'), d(timers, fired, 'd');
    EXPECT_EQ(timers.fire_first(), platform::infinite);
    timers.set_timer(a, 3 * minute);
    timers.set_timer(b, 2 * minute);
    timers.set_timer(c, minute / 2);
    timers.set_timer(d, 5 * minute);
    EXPECT_LE(timers.fire_first(), minute / 2);
    EXPECT_EQ(fired, "");

    platform::set_tick64(wrap + 2 * minute + 1);
    fire_due(timers);
    EXPECT_EQ(fired, "cba");
}

TEST(timer_manager, keeps_the_order_of_timers_due_together) {
    const borrowed_clock clock(wrap);
    timer_manager timers;
    std::string fired;
    named_timer a(timers, fired, 'a'), b(timers, fired, 'b'), c(timers, fired, 'c');
    for (named_timer* timer : {&c, &a, &b}) {
        // A millisecond may pass between setting the tick and setting the timer. The step is
        // repeated until the tick has not moved, so that all three are due at exactly the same
        // time.
        do {
            platform::set_tick64(wrap);
            timers.set_timer(*timer, minute);
        } while (platform::tick64() != wrap); // the clock runs on
    }
    platform::set_tick64(wrap + 2 * minute);
    fire_due(timers);
    EXPECT_EQ(fired, "cab");
}

TEST(timer_manager, repeats_from_the_moment_of_firing) {
    const borrowed_clock clock(wrap);
    timer_manager timers;
    std::string fired;
    named_timer late(timers, fired, 'r');
    timers.set_timer(late, 2 * minute, true);
    // Due at 2 minutes but fired at 3, so the next firing is due at 5 and not at 4. Nothing may
    // fire at 4.5, and at 6 exactly one more does.
    platform::set_tick64(wrap + 3 * minute);
    EXPECT_EQ(timers.fire_first(), 0u);
    platform::set_tick64(wrap + 4 * minute + minute / 2); // twice the interval since it was set, and more
    EXPECT_GT(timers.fire_first(), 0u);
    platform::set_tick64(wrap + 6 * minute);
    fire_due(timers);
    EXPECT_EQ(fired, "rr");
}

TEST(frame_timers, refuses_invalid_calls) {
    started_frame started;
    IAsynFrame& frame = *started.frame;
    const auto sink = make_object<timer_sink>();
    EXPECT_EQ(frame.SetTimer(sink.get(), 1, 10, false), E_ACCESSDENIED);
    started.run([&] {
        // An interval of 0 is refused only for a repeating timer; a single one may have it, as the
        // next test shows.
        EXPECT_EQ(frame.SetTimer(sink.get(), 1, 0, true), E_INVALIDARG);
        EXPECT_EQ(frame.SetTimer(sink.get(), 1, 86'400'000, false), E_INVALIDARG);
        EXPECT_EQ(frame.SetTimer(sink.get(), 1, 86'399'999, false), S_OK);
        // The id is still taken by the timer set above, and setting it again does not replace that
        // timer.
        EXPECT_EQ(frame.SetTimer(sink.get(), 1, 10, false), E_UNEXPECTED);
        EXPECT_EQ(frame.SetTimer(sink.get(), 2, 86'399'999, true), S_OK);
        EXPECT_EQ(frame.KillTimer(sink.get(), 1), S_OK);
        EXPECT_EQ(frame.KillTimer(sink.get(), 1), E_UNEXPECTED);
        EXPECT_EQ(frame.KillTimers(sink.get()), S_OK);
        EXPECT_EQ(frame.KillTimer(sink.get(), 2), E_UNEXPECTED);
        EXPECT_EQ(frame.KillTimers(sink.get()), S_OK);
    });
}

TEST(frame_timers, may_be_set_and_killed_while_they_fire) {
    started_frame started;
    IAsynFrame& frame = *started.frame;
    const auto sink = make_object<timer_sink>();
    std::vector<std::uint32_t> fired;
    std::promise<void> done;
    // Timer 1 sets itself again twice, and on its third firing starts the repeating timer 2. The
    // fifth callback, the second of timer 2, kills it and sets timer 3, which ends the test.
    sink->on_timer = [&](std::uint32_t id) {
        fired.push_back(id);
        if (id == 1 && fired.size() < 3) { // removed before its callback
            EXPECT_EQ(frame.SetTimer(sink.get(), 1, 0, false), S_OK);
        } else if (id == 1) {
            EXPECT_EQ(frame.SetTimer(sink.get(), 2, 1, true), S_OK);
        } else if (fired.size() == 5) { // re-armed before its callback
            EXPECT_EQ(frame.KillTimer(sink.get(), 2), S_OK);
            EXPECT_EQ(frame.SetTimer(sink.get(), 3, 5, false), S_OK);
        } else if (id == 3) {
            done.set_value();
        }
    };
    started.run([&] { EXPECT_EQ(frame.SetTimer(sink.get(), 1, 0, false), S_OK); });
    done.get_future().wait();
    EXPECT_THAT(fired, ElementsAre(1, 1, 1, 2, 2, 3));
}

TEST(frame_timers, fire_while_messages_keep_coming) {
    started_frame started;
    const auto timer = make_object<timer_sink>();
    const auto messages = make_object<message_sink>();
    std::atomic<bool> fired{false};
    timer->on_timer = [&](auto) { fired = true; };
    messages->on_message = [&](auto...) {
        // The chain of messages stops by itself once the timer has fired.
        if (!fired) started.frame->PostMessage(messages.get(), 0, 0, 0);
    };
    started.frame->RegisterMessageSink(messages.get());
    started.run([&] {
        started.frame->PostMessage(messages.get(), 0, 0, 0);
        started.frame->SetTimer(timer.get(), 1, 1, false);
    });
    while (!fired) std::this_thread::yield();
    started.frame->UnregisterMessageSink(messages.get());
}

} // namespace
} // namespace framework
