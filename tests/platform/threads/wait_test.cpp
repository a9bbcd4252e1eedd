#include "platform/threads/wait.h"

#include "platform/error.h"
#include "platform/internal/object_table.h"

#include <array>
#include <atomic>
#include <chrono>
#include <csignal>
#include <gtest/gtest.h>
#include <pthread.h>
#include <set>
#include <stdexcept>
#include <thread>
#include <vector>

namespace {

using platform::create_event;
using platform::handle;
using platform::infinite;
using platform::reset;
using platform::set_event;
using platform::unique_handle;
using platform::wait;
using platform::wait_any;
using platform::wait_status;

bool is_set(handle object) {
    return wait(object, 0) == wait_status::signalled;
}

TEST(event, stays_set_or_wakes_one_waiter) {
    const unique_handle manual = create_event(reset::manual);
    EXPECT_FALSE(is_set(manual.get()));
    EXPECT_TRUE(set_event(manual.get()));
    EXPECT_TRUE(set_event(manual.get()));
    EXPECT_TRUE(is_set(manual.get()));
    EXPECT_TRUE(is_set(manual.get()));
    EXPECT_TRUE(platform::reset_event(manual.get()));
    EXPECT_FALSE(is_set(manual.get()));

    const unique_handle automatic = create_event(reset::automatic, true);
    EXPECT_TRUE(set_event(automatic.get()));
    EXPECT_TRUE(is_set(automatic.get()));
    EXPECT_FALSE(is_set(automatic.get()));
}

TEST(wait_any, takes_the_first_of_64_and_leaves_the_others) {
    std::vector<unique_handle> events;
    std::vector<handle> ids;
    for (int i = 0; i < 64; ++i) {
        events.push_back(create_event(reset::automatic, i % 20 == 7)); // 7, 27, 47
        ids.push_back(events.back().get());
    }
    for (const std::size_t expected : {7, 27, 47}) {
        const auto result = wait_any(ids);
        EXPECT_EQ(result.status, wait_status::signalled);
        EXPECT_EQ(result.index, expected);
    }
    EXPECT_EQ(wait_any(ids, 1).status, wait_status::timed_out);

    ids.push_back(ids.front());
    EXPECT_EQ(wait_any(ids).status, wait_status::failed);
    EXPECT_EQ(platform::last_error(), platform::invalid_parameter);
}

TEST(wait_any, takes_nothing_when_an_id_is_stale) {
    const unique_handle event = create_event(reset::automatic, true);
    unique_handle closed = create_event(reset::automatic);
    const handle ids[] = {event.get(), closed.get()};
    closed.reset();
    EXPECT_EQ(wait_any(ids).status, wait_status::failed);
    EXPECT_EQ(platform::last_error(), platform::invalid_handle);
    EXPECT_FALSE(set_event(ids[1]));
    EXPECT_TRUE(is_set(event.get()));
}

// If "stop" is set before "go", the waiter must never get "go".
TEST(wait_any, prefers_the_first_event_if_it_was_set_earlier) {
    for (int round = 0; round < 300; ++round) {
        const unique_handle stop = create_event(reset::manual);
        const unique_handle go = create_event(reset::automatic);
        const handle ids[] = {stop.get(), go.get()};
        const std::jthread setter([&] {
            set_event(ids[0]);
            set_event(ids[1]);
        });
        ASSERT_EQ(wait_any(ids).index, 0u);
    }
}

TEST(event, wakes_one_waiter_for_each_time_it_is_set) {
    constexpr int rounds = 2000;
    const unique_handle work = create_event(reset::automatic);
    const unique_handle taken = create_event(reset::automatic);
    const unique_handle end = create_event(reset::manual);
    int handed_over = 0; // not atomic: the events alone synchronise the threads
    std::vector<unique_handle> workers;
    for (int i = 0; i < 4; ++i)
        workers.push_back(platform::start_thread([&] {
            const handle ids[] = {end.get(), work.get()};
            while (wait_any(ids).index != 0) {
                ++handed_over;
                set_event(taken.get());
            }
        }));
    for (int i = 1; i <= rounds; ++i) {
        set_event(work.get());
        ASSERT_EQ(wait(taken.get()), wait_status::signalled);
        ASSERT_EQ(handed_over, i);
    }
    set_event(end.get());
    for (const auto& worker : workers) wait(worker.get());
    EXPECT_EQ(handed_over, rounds);
}

// Once set_event has returned the event can be taken, whatever other threads are doing to it.
TEST(event, is_set_for_all_threads_at_once) {
    const unique_handle event = create_event(reset::automatic);
    std::atomic<int> taken{0};
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 3000; ++round) {
                const int before = taken;
                set_event(event.get());
                if (is_set(event.get()))
                    ++taken;
                else
                    while (taken == before) std::this_thread::yield(); // then another thread has taken it
            }
        });
    threads.clear();
    EXPECT_FALSE(is_set(event.get()));
}

// Never signalled; records that a wait on it has begun.
class wait_detector : public platform::waitable {
public:
    explicit wait_detector(std::atomic<bool>& touched) : touched_(touched) {}
    int descriptor() const override { return -1; }
    bool is_signalled() const override {
        touched_ = true;
        return false;
    }

private:
    std::atomic<bool>& touched_;
};

TEST(wait, goes_on_with_an_object_that_is_closed_meanwhile) {
    std::atomic<bool> waiting{false};
    const unique_handle detector(platform::add_object(std::make_shared<wait_detector>(waiting)));
    unique_handle event = create_event(reset::manual);
    const unique_handle end = create_event(reset::manual);
    const unique_handle waiter =
        platform::start_thread([&, ids = std::array{event.get(), detector.get(), end.get()}] {
            EXPECT_EQ(wait_any(ids).index, 2u);
        });
    while (!waiting) std::this_thread::yield();
    event.reset();
    const unique_handle successor = create_event(reset::manual, true); // would get the descriptor's number
    EXPECT_EQ(wait(waiter.get(), 10), wait_status::timed_out);
    set_event(end.get());
    wait(waiter.get());
}

TEST(wait, waits_the_rest_after_an_interruption) {
    struct sigaction nothing{};
    nothing.sa_handler = [](int) {};
    struct sigaction before{};
    sigaction(SIGUSR1, &nothing, &before);

    const unique_handle event = create_event(reset::manual);
    std::atomic<bool> done{false};
    const pthread_t waiter = pthread_self();
    std::jthread interrupter([&] {
        while (!done) {
            pthread_kill(waiter, SIGUSR1);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    });
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(wait(event.get(), 30), wait_status::timed_out);
    platform::sleep(30);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(60));
    done = true;
    interrupter.join();
    sigaction(SIGUSR1, &before, nullptr);
}

TEST(timer, repeats_and_is_cleared_by_each_wait) {
    const auto start = std::chrono::steady_clock::now();
    const unique_handle timer = platform::create_timer(5);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(wait(timer.get()), wait_status::signalled);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(15));

    const unique_handle slow = platform::create_timer(3'600'000);
    EXPECT_FALSE(is_set(slow.get()));
    EXPECT_FALSE(platform::create_timer(0));
    EXPECT_EQ(platform::last_error(), platform::invalid_parameter);
}

TEST(thread, stays_signalled_after_its_end) {
    const unique_handle go = create_event(reset::manual);
    std::uint32_t inside = 0;
    const auto alive = std::make_shared<int>();
    const unique_handle thread = platform::start_thread([&, alive] {
        wait(go.get());
        inside = platform::current_thread_id();
    });
    EXPECT_FALSE(is_set(thread.get()));
    EXPECT_FALSE(set_event(thread.get())); // a thread is no event
    set_event(go.get());
    EXPECT_EQ(wait(thread.get()), wait_status::signalled);
    EXPECT_TRUE(is_set(thread.get()));
    EXPECT_EQ(inside, platform::thread_id(thread.get()));
    EXPECT_EQ(alive.use_count(), 1); // the thread's function is destroyed, too
}

// What a library keeps for each thread is freed after the thread's function: OpenSSL's records, for one. A
// waiter that ends the process or unloads the library must not meet that.
TEST(thread, has_freed_its_own_data_when_a_wait_ends) {
    static std::atomic<bool> is_freed;
    struct slowly_freed {
        ~slowly_freed() {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            is_freed = true;
        }
        bool used = false;
    };
    const unique_handle thread = platform::start_thread([] {
        static thread_local slowly_freed data;
        data.used = true;
    });
    EXPECT_EQ(wait(thread.get()), wait_status::signalled);
    EXPECT_TRUE(is_freed);
}

TEST(thread, runs_on_without_its_handle) {
    const unique_handle go = create_event(reset::manual);
    const unique_handle done = create_event(reset::manual);
    platform::start_thread([&] {
        wait(go.get());
        set_event(done.get());
    });
    set_event(go.get());
    EXPECT_EQ(wait(done.get()), wait_status::signalled);
}

TEST(thread, has_an_id_of_its_own) {
    std::set<std::uint32_t> ids{0, platform::current_thread_id()};
    EXPECT_EQ(platform::current_thread_id(), platform::current_thread_id());
    for (int i = 0; i < 20; ++i) {
        const unique_handle thread = platform::start_thread([] {});
        EXPECT_TRUE(ids.insert(platform::thread_id(thread.get())).second);
        wait(thread.get());
    }
    EXPECT_EQ(platform::thread_id(handle::none), 0u);
}

TEST(thread, that_throws_ends_the_process) {
    const auto die = [] {
        const auto thread = platform::start_thread([] { throw std::runtime_error("out of the body"); });
        wait(thread.get());
    };
    EXPECT_DEATH(die(), "out of the body");
}

} // namespace
