// The cost of events: polling one, setting one, and a round trip to another thread.
#include "platform/threads/wait.h"

#include <benchmark/benchmark.h>
#include <vector>

namespace {

using platform::create_event;
using platform::reset;

void poll_a_clear_event(benchmark::State& state) {
    const auto event = create_event(reset::manual);
    for (auto _ : state) benchmark::DoNotOptimize(platform::wait(event.get(), 0));
}
BENCHMARK(poll_a_clear_event)->ThreadRange(1, 4);

void poll_64_clear_events(benchmark::State& state) {
    std::vector<platform::unique_handle> events;
    std::vector<platform::handle> ids;
    // The ids are plain handle values, which stay the same when the vector moves its elements to
    // grow.
    for (int i = 0; i < 64; ++i) ids.push_back(events.emplace_back(create_event(reset::manual)).get());
    for (auto _ : state) benchmark::DoNotOptimize(platform::wait_any(ids, 0));
}
BENCHMARK(poll_64_clear_events);

void set_a_set_event(benchmark::State& state) {
    const auto event = create_event(reset::manual, true);
    for (auto _ : state) platform::set_event(event.get());
}
BENCHMARK(set_a_set_event);

void set_and_take(benchmark::State& state) {
    const auto event = create_event(reset::automatic);
    for (auto _ : state) {
        platform::set_event(event.get());
        // The event is already set, so this wait returns at once. Being automatic, the event is
        // cleared by it, and the next iteration starts from a clear one.
        platform::wait(event.get());
    }
}
BENCHMARK(set_and_take);

void round_trip(benchmark::State& state) {
    const auto there = create_event(reset::automatic);
    const auto back = create_event(reset::automatic);
    const auto end = create_event(reset::manual);
    const auto other = platform::start_thread([&] {
        // The end event stands first, so index 0 means stop and index 1 a request to answer.
        const platform::handle ids[] = {end.get(), there.get()};
        while (platform::wait_any(ids).index != 0) platform::set_event(back.get());
    });
    for (auto _ : state) {
        platform::set_event(there.get());
        platform::wait(back.get());
    }
    platform::set_event(end.get());
    // The thread uses the three events by reference, so its end is awaited before they are
    // destroyed.
    platform::wait(other.get());
}
// Half of the trip runs on the other thread while this one sleeps, so elapsed time counts instead
// of this thread's CPU time.
BENCHMARK(round_trip)->UseRealTime();

} // namespace

BENCHMARK_MAIN();
