// Starts, stops, restarts and releases at random, from two threads and from inside events. The sanitizers are
// the main judges.
#include "download/service/download_fixture.h"
#include "download/service/task_sink.h"

#include <array>
#include <random>
#include <set>

namespace ferrant {
namespace {

// The parameter decides whether the host ends while both threads are still calling. The lock
// guards the generator and the task slots, while the set of running tasks belongs to the frame
// thread alone.
class random_calls : public download_fixture, public testing::WithParamInterface<bool> {
protected:
    random_calls() {
        server.files().write("small", small);
        client.on_started = [this](IP2spTask& task) {
            EXPECT_TRUE(running.insert(&task).second) << "two starts without an end";
            ++runs;
            maybe_call_from_event();
        };
        client.on_ended = [this](IP2spTask& task, std::int32_t type) {
            EXPECT_EQ(running.erase(&task), 1u) << "an end without a start";
            if (type == EXIT_COMPLETED) check_and_delete_file(task);
            maybe_call_from_event();
        };
    }

    // Takes the lock itself, so a caller that already holds it would deadlock, as std::mutex is
    // not recursive.
    std::uint32_t random_below(std::size_t bound) {
        const std::scoped_lock guard(lock);
        return random() % bound;
    }

    // Either body may stand under the name, but only in full: a truncated or mixed file fails
    // here.
    void check_and_delete_file(IP2spTask& task) {
        const std::filesystem::path file = folder.native() / info_of(task).name;
        const std::string arrived = content_on_disk(file);
        EXPECT_TRUE(arrived == content || arrived == small) << file << " has " << arrived.size() << " bytes";
        std::filesystem::remove(file);
    }

    // About one event in three makes a call while is_calling holds. Once that is false, events
    // start nothing new and the remaining runs can come to an end.
    void maybe_call_from_event() {
        if (is_calling && random_below(3) == 0) call();
    }

    com_ptr<IP2spTask6> create() {
        const bool is_small = random_below(2);
        const std::string name = is_small ? "small" : "sample";
        const com_ptr<IP2spTask6> task =
            client.open({server.url(name), folder.path(""), name + std::to_string(random_below(4)),
                         random_below(2) == 0});
        if (task) task->Advise(sink.get());
        return task;
    }

    // The lock is not held during a call, nor while a task is released.
    void call() {
        // The slot is chosen before the lock is taken, because random_below() needs the lock too.
        com_ptr<IP2spTask6>& slot = tasks[random_below(tasks.size())];
        std::unique_lock guard(lock);
        // A reference of its own keeps the task alive when the other thread replaces it in the
        // slot during the call.
        com_ptr<IP2spTask6> task = slot;
        guard.unlock();
        // An empty slot gets a new task. Otherwise Start() has three chances in nine and each
        // other action one.
        switch (task ? random_below(9) : 0) {
        case 0:
            task = create();
            guard.lock();
            // The old task moves into the local variable, so its reference is dropped only when
            // call() returns, after the unlock.
            std::swap(slot, task);
            guard.unlock();
            break;
        case 1:
        case 2:
        case 3: task->Start(); break;
        case 4: task->Stop(); break;
        case 5: task->StopAsync(); break;
        case 6: task->Restart(); break;
        case 7: task->IsRunning(), info_of(*task), cid_of(*task); break;
        case 8: std::this_thread::sleep_for(std::chrono::microseconds(random_below(3000))); break;
        }
    }

    const std::string small = sample_file(10'000);
    std::atomic<bool> is_calling = true;
    std::atomic<int> runs = 0;
    std::set<IP2spTask*> running; // frame thread only
    const com_ptr<task_sink> sink =
        platform::make_object<task_sink>([this](const std::string&) { maybe_call_from_event(); });

    std::mutex lock;
    // The same Google Test seed gives the same numbers, though which thread draws which of them
    // still varies.
    std::minstd_rand random{static_cast<std::uint32_t>(testing::UnitTest::GetInstance()->random_seed())};
    std::array<com_ptr<IP2spTask6>, 4> tasks;
};

TEST_P(random_calls, end_every_run_once_and_complete_only_whole_files) {
    const bool ends_host_meanwhile = GetParam();
    const auto keep_calling = [&](const std::stop_token& stop) {
        while (!stop.stop_requested()) call();
    };
    {
        // Leaving this block asks both threads to stop and joins them, so afterwards only events
        // can still call.
        const std::jthread first(keep_calling), second(keep_calling);
        wait_until([&] { return runs >= 300; });
        if (ends_host_meanwhile) client.end_host();
    }
    is_calling = false;
    if (!ends_host_meanwhile) {
        wait_until([&] { // released tasks run on
            bool is_quiet = false;
            client.host().run([&] { is_quiet = running.empty(); });
            return is_quiet;
        });
        client.end_host();
    }
    EXPECT_THAT(running, testing::IsEmpty());
    tasks = {};
    // AddRef() and Release() serve to read the count: 1 is the fixture's own reference, and a task
    // that still holds the sink makes it higher.
    EXPECT_EQ((sink->AddRef(), sink->Release()), 1u) << "a task was never destroyed";
}

INSTANTIATE_TEST_SUITE_P(all, random_calls, testing::Bool(), [](const auto& it) {
    return it.param ? "while_the_host_ends" : "in_a_running_host";
});

} // namespace
} // namespace ferrant
