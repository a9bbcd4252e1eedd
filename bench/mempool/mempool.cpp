// The pool beside the C library's heap and mimalloc. Other work on the machine disturbs the figures, so
// interleave the runs and compare medians:
//
//   bench_mempool --benchmark_enable_random_interleaving --benchmark_repetitions=9
#include "mempool/mempool.h"

#include <array>
#include <atomic>
#include <benchmark/benchmark.h>
#include <cmath>
#include <cstdlib>
#include <dlfcn.h>
#include <random>
#include <thread>
#include <vector>

namespace {

struct heap {
    void* (*allocate)(std::size_t);
    void (*release)(void*);
};

// Loaded with dlopen: if it were linked, mimalloc would replace malloc.
heap mimalloc() {
    void* library = dlopen("libmimalloc.so.2", RTLD_NOW | RTLD_LOCAL);
    if (library == nullptr) return {};
    return {reinterpret_cast<void* (*)(std::size_t)>(dlsym(library, "mi_malloc")),
            reinterpret_cast<void (*)(void*)>(dlsym(library, "mi_free"))};
}

struct request {
    std::size_t size;
    std::size_t slot;
};

// As many requests between 16 and 32 bytes as between 16 and 32 KiB, in random order.
std::vector<request> mixed_requests(std::size_t slots, unsigned seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> width(3, 15);
    std::uniform_int_distribution<std::size_t> slot(0, slots - 1);
    std::vector<request> requests(1 << 16);
    for (request& r : requests) r = {static_cast<std::size_t>(std::exp2(width(random))), slot(random)};
    return requests;
}

void* allocate(const heap& from, std::size_t size) {
    void* block = from.allocate(size);
    *static_cast<char*>(block) = 1;
    return block;
}

void one_thread(benchmark::State& state, heap tested) {
    std::vector<void*> live(1000);
    const auto requests = mixed_requests(live.size(), 1);
    std::size_t next = 0;
    for (auto _ : state) {
        const request& r = requests[next++ % requests.size()];
        tested.release(live[r.slot]);
        live[r.slot] = allocate(tested, r.size);
    }
    for (void* block : live) tested.release(block);
}

// Most blocks are freed by another thread than the one that allocated them.
void many_threads(benchmark::State& state, heap tested) {
    static std::array<std::atomic<void*>, 8000> live;
    const auto requests = mixed_requests(live.size(), state.thread_index());
    std::size_t next = 0;
    for (auto _ : state) {
        const request& r = requests[next++ % requests.size()];
        tested.release(live[r.slot].exchange(allocate(tested, r.size)));
    }
    for (std::size_t i = state.thread_index(); i < live.size(); i += state.threads())
        tested.release(live[i].exchange(nullptr));
}

} // namespace

int main(int argc, char** argv) {
    const std::pair<const char*, heap> heaps[] = {
        {"pool", {block_alloc, block_free}}, {"malloc", {std::malloc, std::free}}, {"mimalloc", mimalloc()}};
    for (const auto& [name, tested] : heaps) {
        if (tested.allocate == nullptr) continue;
        benchmark::RegisterBenchmark((std::string("one_thread/") + name).c_str(), one_thread, tested);
        benchmark::RegisterBenchmark((std::string("eight_threads/") + name).c_str(), many_threads, tested)
            ->Threads(8)
            ->UseRealTime();
    }
    // The C library skips its locks while a process has a single thread; ours always has several.
    std::jthread other([](std::stop_token stop) {
        while (!stop.stop_requested()) std::this_thread::sleep_for(std::chrono::milliseconds(50));
    });
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
