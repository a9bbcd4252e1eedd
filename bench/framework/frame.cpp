// The frame beside libuv: messages from eight threads, and timers set and killed while others are armed.
//
// Compare medians of interleaved runs:
//   build/release/bin/bench_frame --benchmark_repetitions=9
//       --benchmark_enable_random_interleaving=true --benchmark_report_aggregates_only=true
#include "running_frame.h"

#include <benchmark/benchmark.h>
#include <latch>
#include <mutex>
#include <thread>
#include <uv.h>
#include <vector>

namespace {

constexpr int posters = 8;
constexpr int messages_each = 50'000;
// 8 * 50,000 = 400,000 messages in one iteration.
constexpr int messages = posters * messages_each;

struct message {
    std::uint32_t type;
    std::intptr_t object;
    std::intptr_t argument;
};

// Counts the messages, and wakes the waiting thread after the last one.
struct receiver {
    // Runs on the loop's thread alone, so count needs no lock. It is reset before the latch opens,
    // because the waiting thread may start the next iteration right after that.
    void receive(message arrived) {
        benchmark::DoNotOptimize(arrived);
        if (++count == messages) {
            count = 0;
            all_arrived->count_down();
        }
    }

    int count = 0;
    // Set by the measuring thread for each iteration, before the posters are let go.
    std::latch* all_arrived = nullptr;
};

class frame_message_loop {
public:
    frame_message_loop() { frame_->RegisterMessageSink(sink_.get()); }
    ~frame_message_loop() { frame_->UnregisterMessageSink(sink_.get()); }

    void post(const message& m) { frame_->PostMessage(sink_.get(), m.type, m.object, m.argument); }

    receiver& target() { return sink_->target; }

private:
    struct sink final : platform::com_object<IAsynMessageEvents> {
        HRESULT OnMessage(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override {
            target.receive({type, object, argument});
            return S_OK;
        }
        HRESULT OnMessageCanceled(std::uint32_t, std::intptr_t, std::intptr_t) override { return S_OK; }

        receiver target;
    };

    // Declared before the sink, so that the frame stops only after the sink has been unregistered
    // and released.
    const running_frame frame_;
    const com_ptr<sink> sink_ = platform::make_object<sink>();
};

// A locked list behind one async handle, because libuv coalesces wake-ups.
class uv_message_loop {
public:
    // The handle and its data must be ready before the thread starts: uv_run returns at once from
    // a loop without active handles, and the callback reads data.
    uv_message_loop() {
        uv_loop_init(&loop_);
        uv_async_init(&loop_, &wake_,
                      [](uv_async_t* wake) { static_cast<uv_message_loop*>(wake->data)->deliver(); });
        wake_.data = this;
        thread_ = std::thread([this] { uv_run(&loop_, UV_RUN_DEFAULT); });
    }
    // Only uv_async_send may be called from another thread, so the destructor sets a flag and
    // wakes the loop. deliver then closes the handle, which leaves uv_run nothing to wait for, and
    // the thread ends.
    ~uv_message_loop() {
        {
            const std::scoped_lock guard(lock_);
            stopped_ = true;
        }
        uv_async_send(&wake_);
        thread_.join();
        uv_loop_close(&loop_);
    }

    void post(const message& m) {
        {
            const std::scoped_lock guard(lock_);
            posted_.push_back(m);
        }
        // Sent after the message is in the list. If several sends become one callback, that
        // callback still finds all their messages.
        uv_async_send(&wake_);
    }

    receiver& target() { return target_; }

private:
    void deliver() {
        {
            const std::scoped_lock guard(lock_);
            // taken_ is empty here, so the posters get an empty list that keeps its capacity, and
            // the lock is held only for the exchange. The messages are received after it is
            // released.
            taken_.swap(posted_);
            if (stopped_) uv_close(reinterpret_cast<uv_handle_t*>(&wake_), nullptr);
        }
        for (const message& m : taken_) target_.receive(m);
        taken_.clear();
    }

    uv_loop_t loop_;
    uv_async_t wake_;
    std::thread thread_;
    std::mutex lock_;
    std::vector<message> posted_, taken_;
    bool stopped_ = false;
    receiver target_;
};

template <class Loop>
void post_from_eight_threads(benchmark::State& state) {
    Loop loop;
    for (auto _ : state) {
        std::latch all_arrived(1);
        loop.target().all_arrived = &all_arrived;
        // Nine arrivals open it: the eight posters and this thread, which arrives after reading
        // the clock. So no message is posted before the time starts.
        std::latch start(posters + 1);
        // Declared after the latches, so that the threads are joined before the latches they use
        // are destroyed.
        std::vector<std::jthread> threads;
        for (int number = 0; number < posters; ++number)
            threads.emplace_back([&, number] {
                start.arrive_and_wait();
                for (int i = 0; i < messages_each; ++i) loop.post({1, number, i});
            });
        const auto begin = std::chrono::steady_clock::now();
        start.arrive_and_wait();
        all_arrived.wait();
        const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - begin;
        state.SetIterationTime(taken.count());
    }
    state.SetItemsProcessed(state.iterations() * messages);
}

// ---- Timers, set and killed on the loop's thread while others are armed ----

// Returns a pseudo-random interval between 10 and 20 seconds.
std::uint32_t interval(std::uint32_t number) {
    // interval(1) is 17,919 and interval(2) is 15,838. The product may wrap around for large
    // numbers, but the remainder keeps the result from 10,000 to 19,999.
    return 10'000 + number * 7919 % 10'000;
}

void set_and_kill_frame_timer(benchmark::State& state) {
    struct timer_sink : platform::com_object<IAsynTimerEvents> {
        HRESULT OnTimer(std::uint32_t) override { return S_OK; }
    };
    const running_frame frame;
    // The whole measurement is one action on the frame's thread, so no iteration pays for a change
    // of threads.
    frame.run([&] {
        const auto sink = platform::make_object<timer_sink>();
        const auto others = static_cast<std::uint32_t>(state.range(0));
        // These ids start at 1, because 0 belongs to the timer that is set and killed below.
        for (std::uint32_t id = 1; id <= others; ++id) frame->SetTimer(sink.get(), id, interval(id), true);
        std::uint32_t number = 0;
        for (auto _ : state) {
            frame->SetTimer(sink.get(), 0, interval(++number), true);
            frame->KillTimer(sink.get(), 0);
        }
        frame->KillTimers(sink.get());
    });
}

// The loop doesn't run while the time is taken, so no timer fires; starting and stopping only
// changes libuv's set of timers.
void set_and_kill_uv_timer(benchmark::State& state) {
    uv_loop_t loop;
    uv_loop_init(&loop);
    const auto nothing = [](uv_timer_t*) {};
    std::vector<uv_timer_t> timers(static_cast<std::size_t>(state.range(0)) + 1);
    for (std::uint32_t number = 0; number < timers.size(); ++number) {
        uv_timer_init(&loop, &timers[number]);
        // The first timer is left unarmed, as it is the one being measured.
        if (number > 0) uv_timer_start(&timers[number], nothing, interval(number), interval(number));
    }
    std::uint32_t number = 0;
    for (auto _ : state) {
        ++number;
        uv_timer_start(&timers[0], nothing, interval(number), interval(number));
        uv_timer_stop(&timers[0]);
    }
    for (uv_timer_t& timer : timers) uv_close(reinterpret_cast<uv_handle_t*>(&timer), nullptr);
    // Closing completes only in a run of the loop. It must be over before the vector's memory goes
    // and before uv_loop_close, which refuses a loop with open handles.
    uv_run(&loop, UV_RUN_DEFAULT);
    uv_loop_close(&loop);
}

// The argument is the number of other timers that are armed.
BENCHMARK(set_and_kill_frame_timer)->Name("timers/frame")->Arg(0)->Arg(1'000)->Arg(100'000)->UseRealTime();
BENCHMARK(set_and_kill_uv_timer)->Name("timers/libuv")->Arg(0)->Arg(1'000)->Arg(100'000)->UseRealTime();
// The time is manual, so that starting and joining the posters stays out of it.
BENCHMARK(post_from_eight_threads<frame_message_loop>)->Name("messages/frame")->UseManualTime();
BENCHMARK(post_from_eight_threads<uv_message_loop>)->Name("messages/libuv")->UseManualTime();

} // namespace

BENCHMARK_MAIN();
