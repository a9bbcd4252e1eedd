// Posting packets from a producer thread to a consumer that reads them: the completion queue beside a list
// with an eventfd, and beside libuv.
//
// Compare medians of interleaved runs:
//   build/release/bin/bench_queue_posts --benchmark_repetitions=15
//       --benchmark_enable_random_interleaving=true --benchmark_report_aggregates_only=true
#include "platform/queue/completion_queue.h"
#include "platform/threads/wait.h"

#include <benchmark/benchmark.h>
#include <mutex>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>
#include <uv.h>
#include <vector>

namespace {

// A producer thread posts the same packets in each round, while the benchmark's thread takes them
// and adds up their texts. The three variants share post() and take_all(). Packets are passed by
// pointer and belong to the benchmark, which keeps them until all are taken. The baselines gather
// them in a locked list that the consumer swaps out whole, so one wake-up can bring many.
constexpr int packets = 100'000;

struct packet : platform::io_request {
    std::intptr_t text = 0;
};

struct queue_posts {
    platform::completion_queue queue;

    void post(packet& next) { queue.post(next); }
    std::intptr_t take_all() {
        std::intptr_t sum = 0;
        for (int taken = 0; taken < packets; ++taken)
            sum += static_cast<packet*>(queue.take(platform::infinite))->text;
        return sum;
    }
};

// The hand-written baseline: a locked list, and an eventfd to wake the consumer.
struct epoll_posts {
    std::mutex lock;
    // Producers add to the first under the lock. The second is the consumer's own, so it can be
    // read without the lock.
    std::vector<packet*> posted, taken;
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
    void post(packet& next) {
        bool first;
        {
            const std::scoped_lock hold(lock);
            first = posted.empty();
            posted.push_back(&next);
        }
        // Only the first packet in an empty list needs a wake-up: the consumer takes the whole
        // list, including those added after it.
        if (first) eventfd_write(wake, 1);
    }
    std::intptr_t take_all() {
        std::intptr_t sum = 0;
        for (int count = 0; count < packets;) {
            epoll_event event;
            eventfd_t value;
            epoll_wait(poll, &event, 1, -1);
            // Has to come before the swap. If the swap were first, a packet posted in between
            // would have its signal erased here; later posts would find the list filled and send
            // none, and the consumer would wait forever. In this order, the worst case is a
            // wake-up with an empty list.
            eventfd_read(wake, &value);
            {
                const std::scoped_lock hold(lock);
                taken.swap(posted);
            }
            for (const packet* one : taken) sum += one->text;
            count += static_cast<int>(taken.size());
            taken.clear();
        }
        return sum;
    }
};

struct uv_posts {
    uv_loop_t loop;
    uv_async_t wake;
    std::mutex lock;
    std::vector<packet*> posted, taken;
    int count = 0;
    std::intptr_t sum = 0;

    uv_posts() {
        uv_loop_init(&loop);
        uv_async_init(&loop, &wake, [](uv_async_t* async) { static_cast<uv_posts*>(async->data)->take(); });
        wake.data = this;
    }
    ~uv_posts() {
        // The close completes only in a run of the loop, and uv_loop_close refuses a loop with
        // open handles.
        uv_close(reinterpret_cast<uv_handle_t*>(&wake), nullptr);
        uv_run(&loop, UV_RUN_DEFAULT);
        uv_loop_close(&loop);
    }
    void post(packet& next) {
        {
            const std::scoped_lock hold(lock);
            posted.push_back(&next);
        }
        // libuv may merge several sends into one callback, so take() can't count on one for each
        // packet.
        uv_async_send(&wake);
    }
    void take() {
        {
            const std::scoped_lock hold(lock);
            taken.swap(posted);
        }
        for (const packet* one : taken) sum += one->text;
        count += static_cast<int>(taken.size());
        taken.clear();
        // The open async handle would keep uv_run going, so the last packet has to stop it.
        if (count == packets) uv_stop(&loop);
    }
    std::intptr_t take_all() {
        // The object serves all rounds. Packets posted before this point aren't lost, as take()
        // runs only inside uv_run.
        count = 0;
        sum = 0;
        uv_run(&loop, UV_RUN_DEFAULT);
        return sum;
    }
};

template <class Posts>
void post(benchmark::State& state) {
    Posts posts;
    std::vector<packet> sent(packets);
    for (auto _ : state) {
        // Joined at the end of each round, before the next one writes to the packets again.
        std::jthread poster([&] {
            for (packet& next : sent) {
                next.text = 1;
                posts.post(next);
            }
        });
        // Each text is 1, so the sum has to equal the number of packets.
        if (posts.take_all() != packets) state.SkipWithError("a packet was lost");
    }
    state.SetItemsProcessed(state.iterations() * packets);
}

BENCHMARK(post<queue_posts>)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(post<epoll_posts>)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(post<uv_posts>)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
