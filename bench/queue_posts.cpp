// Posting from another thread: the completion queue beside a list with an eventfd, and beside libuv.
//
// Compare medians of interleaved runs:
//   build/release/bin/bench_queue_posts --benchmark_repetitions=15
//       --benchmark_enable_random_interleaving=true --benchmark_report_aggregates_only=true
#include "platform/completion_queue.h"
#include "platform/wait.h"

#include <benchmark/benchmark.h>
#include <mutex>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>
#include <uv.h>
#include <vector>

namespace {

constexpr int packets = 100'000;

struct queue_posts {
    platform::completion_queue queue;
    // Each packet has a request of its own, since all may be queued at the same time. take_all
    // empties the queue before the next round uses them again.
    std::vector<platform::io_request> requests{packets};

    void post(int number) { queue.post(requests[number]); }
    void take_all() {
        for (int taken = 0; taken < packets; ++taken)
            benchmark::DoNotOptimize(queue.take(platform::infinite));
    }
};

// What one writes by hand: a list under a lock, and an eventfd for a taker that sleeps.
struct epoll_posts {
    std::mutex lock;
    std::vector<int> posted, taken;
    int wake = eventfd(0, EFD_NONBLOCK);
    int poll = epoll_create1(0);

    epoll_posts() {
        epoll_event event{.events = EPOLLIN, .data = {}};
        epoll_ctl(poll, EPOLL_CTL_ADD, wake, &event);
    }
    ~epoll_posts() {
        close(wake);
        close(poll);
    }
    void post(int number) {
        bool first;
        {
            const std::scoped_lock hold(lock);
            // Just the post that finds the list empty has to wake the taker. If 0, 1 and 2 arrive
            // before the taker's swap, 0 writes to the eventfd and that one swap takes all three.
            first = posted.empty();
            posted.push_back(number);
        }
        if (first) eventfd_write(wake, 1);
    }
    void take_all() {
        for (int count = 0; count < packets;) {
            epoll_event event;
            eventfd_t value;
            epoll_wait(poll, &event, 1, -1);
            // The read sets the counter to zero, or epoll_wait would return at once again. It has
            // to come before the swap: a post between a swap and a later read would lose its wake,
            // and the taker would sleep beside a filled list.
            eventfd_read(wake, &value);
            {
                const std::scoped_lock hold(lock);
                taken.swap(posted);
            }
            for (int number : taken) benchmark::DoNotOptimize(number);
            count += static_cast<int>(taken.size());
            taken.clear();
        }
    }
};

struct uv_posts {
    uv_loop_t loop;
    uv_async_t wake;
    std::mutex lock;
    std::vector<int> posted, taken;
    int count = 0;

    uv_posts() {
        uv_loop_init(&loop);
        uv_async_init(&loop, &wake, [](uv_async_t* async) { static_cast<uv_posts*>(async->data)->take(); });
        wake.data = this;
    }
    ~uv_posts() {
        uv_close(reinterpret_cast<uv_handle_t*>(&wake), nullptr);
        // uv_close only asks for closing. The loop must run again to finish it, as uv_loop_close
        // refuses a loop with open handles.
        uv_run(&loop, UV_RUN_DEFAULT);
        uv_loop_close(&loop);
    }
    void post(int number) {
        {
            const std::scoped_lock hold(lock);
            posted.push_back(number);
        }
        // libuv may merge several sends into one callback, so take has to fetch the whole list and
        // not one number.
        uv_async_send(&wake);
    }
    void take() {
        {
            const std::scoped_lock hold(lock);
            taken.swap(posted);
        }
        for (int number : taken) benchmark::DoNotOptimize(number);
        count += static_cast<int>(taken.size());
        taken.clear();
        // The open async handle would keep uv_run going, so the loop is stopped when the last
        // number is in.
        if (count == packets) uv_stop(&loop);
    }
    void take_all() {
        count = 0;
        uv_run(&loop, UV_RUN_DEFAULT);
    }
};

template <class Posts>
void post(benchmark::State& state) {
    Posts posts;
    for (auto _ : state) {
        // The thread is joined at the end of each iteration, so starting and ending it is part of
        // the time, and no post of one round reaches the next.
        std::jthread poster([&] {
            for (int i = 0; i < packets; ++i) posts.post(i);
        });
        posts.take_all();
    }
    state.SetItemsProcessed(state.iterations() * packets);
}

BENCHMARK(post<queue_posts>)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(post<epoll_posts>)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(post<uv_posts>)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
