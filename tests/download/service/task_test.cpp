// What a task answers, and how its runs begin and end.
#include "download/service/download_fixture.h"
#include "download/service/task_sink.h"
#include "interfaces/frame/proxy_record.h"
#include "interfaces/host/zu_data.h"
#include "interfaces/servers/stat_object.h"
#include "platform/threads/wait.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/framework_client/asyn_message_handler.h"
#include "plugin_support/host_access/setting.h"
#include "support/ui_thread.h"

namespace ferrant {
namespace {

using plugin_support::STRING_EX;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Drives a single task through its public interface and checks what it reports, which settings it
// refuses, and how its runs begin and end. Most tests open a task with the client, start and stop
// it from the test thread, and then compare the ends that the client has recorded for it. A run
// ends asynchronously, so wait_for_end or a Stop that waits has to come before such a comparison.
// Blocks given to client.host().run are executed on the frame thread, and several tests depend on
// what cannot happen until such a block returns.
class a_task : public download_fixture {};

// A timeout of zero makes this a look at the event, not a wait, so a test can also expect that it
// is not set.
bool is_stop_event_set(IP2spTask& task) {
    std::intptr_t event = 0;
    task.GetStopEvent(&event);
    return platform::wait(platform::handle{event}, 0) == platform::wait_status::signalled;
}

TEST_F(a_task, reports_its_run_and_its_figures) {
    std::vector<std::string> events;
    const com_ptr<IP2spTask6> task = client.open(order());
    task->Advise(
        platform::make_object<task_sink>([&](const std::string& event) { events.push_back(event); }).get());
    // A task that has not run yet already answers with EXIT_STOPPED, and its gcid is empty.
    EXPECT_EQ(info_of(*task).state, EXIT_STOPPED);
    EXPECT_EQ(gcid_of(*task), "");
    ASSERT_EQ(client.run(task), EXIT_COMPLETED);
    // Each of the four events has to come exactly once, but their order is left open.
    EXPECT_THAT(events, UnorderedElementsAre("pipe created", "file size", "file created", "pipe closed"));

    const task_info info = info_of(*task);
    const std::uint64_t size = content.size();
    EXPECT_EQ(std::tuple(info.state, info.supports_ranges, info.server_count, info.has_cid),
              std::tuple(EXIT_COMPLETED, 1, 1u, 1));
    // All three figures equal the file size only if the whole file came once and nothing was
    // fetched again.
    EXPECT_EQ(std::tuple(info.file_size, info.received_bytes, info.downloaded_bytes),
              std::tuple(size, size, size));
    task_statistics statistics{};
    task->GetStatistics(&statistics);
    EXPECT_EQ(statistics.origin_bytes, size);

    com_ptr<IZuData> record;
    // Starting from -1 shows that the call has written the 0, and not merely left the variable
    // alone.
    std::int64_t bytes = -1;
    ASSERT_EQ(task.as<IStatObject>()->GetData(record.out()), S_OK);
    record->GetInt64(STRING_EX("dcdn_down_bytes"), &bytes);
    EXPECT_EQ(bytes, 0);
    EXPECT_FALSE(task.as<IP2spTask7>());
}

TEST_F(a_task, keeps_a_snapshot_of_its_sources) {
    const com_ptr<IP2spTask6> task = start_slow_task(order());
    std::uint32_t count = 0;
    EXPECT_EQ(task->LockPipeInfo(&count), S_OK);
    // The stop comes after the lock on purpose: the entries must stay readable although the run
    // that they describe is over.
    task->Stop();
    pipe_info entry{};
    EXPECT_EQ(task->GetPipeInfo(0, &entry), S_OK);
    EXPECT_EQ(std::string(entry.url, entry.url_length), order().url);
    // count is one past the last index, so a caller can walk the entries until the call fails.
    EXPECT_EQ(task->GetPipeInfo(count, &entry), E_FAIL);
}

TEST_F(a_task, refuses_settings_beyond_its_tables) {
    const com_ptr<IP2spTask6> task = client.open(order());
    proxy_record proxy{};
    // Slots 0 to 10 exist, so 11 is the first to be refused. A missing record gives E_FAIL, which
    // differs from the E_INVALIDARG for a bad index or length.
    EXPECT_EQ(task->SetProxy(10, &proxy), S_OK);
    EXPECT_EQ(task->SetProxy(11, &proxy), E_INVALIDARG);
    EXPECT_EQ(task->SetProxy(0, nullptr), E_FAIL);
    proxy.password.length = 257;
    EXPECT_EQ(task->SetProxy(0, &proxy), E_INVALIDARG);
    EXPECT_EQ(task->SetConnectionLimits(2, 1, 1), S_OK);
    EXPECT_EQ(task->SetConnectionLimits(3, 1, 1), E_INVALIDARG);
}

TEST_F(a_task, sends_the_headers_that_it_was_given) {
    // The server joins the three headers with bars and answers 403 unless all of them match, so a
    // completed run proves that cookie, agent and referrer arrived together. The referrer is the
    // second argument of CreateTask.
    const nginx_server strict({.directives = R"(
        set $given "$http_cookie|$http_user_agent|$http_referer";
        if ($given != "a=b|Agent|http://page/") { return 403; })"});
    strict.files().write("sample", content);
    com_ptr<IP2spTask> created;
    client.service().CreateTask(STRING_EX(strict.url("sample")), STRING_EX("http://page/"), {},
                                STRING_EX(folder.path("")), STRING_EX("file"), created.out());
    // CreateTask goes past client.open, so the client has to adopt the task before it can be asked
    // for its ends.
    const com_ptr<IP2spTask6> task = client.adopt(created.get());
    task->SetCookie(STRING_EX("a=b"));
    task->SetUserAgent(STRING_EX("Agent"));
    task->Start();
    task->Stop(); // they also hold for the next run
    task->Start();
    // The first run may have completed before Stop reached it. If it ended with EXIT_STOPPED, the
    // second end is the one that counts; otherwise the first already shows that the headers were
    // accepted.
    const std::int32_t first = client.wait_for_end(task.get());
    EXPECT_EQ(first == EXIT_STOPPED ? client.wait_for_end(task.get(), 2) : first, EXIT_COMPLETED);
}

TEST_F(a_task, that_was_never_started_stops_without_waiting) {
    const com_ptr<IP2spTask6> task = client.open(order());
    EXPECT_EQ(task->Stop(), S_OK);
    EXPECT_EQ(task->StopAsync(), S_OK);
    EXPECT_EQ(task->Restart(), E_FAIL);
    // The stops before the first start must leave no mark on the task, or this run would end
    // early.
    EXPECT_EQ(client.run(task), EXIT_COMPLETED);
    EXPECT_EQ(task->Stop(), S_OK);
    // Neither the two early stops nor the one after completion may add an end, so the single run
    // leaves a single entry.
    EXPECT_THAT(client.ends(task.get()), ElementsAre(EXIT_COMPLETED));
    EXPECT_EQ(client.open(order("other"))->StopAsync(), S_OK);
}

TEST_F(a_task, goes_on_after_a_stop) {
    const com_ptr<IP2spTask6> task = start_slow_task(order());
    EXPECT_EQ(task->Start(), E_UNEXPECTED);
    for (int run = 1; run <= 2; ++run) {
        EXPECT_EQ(task->IsRunning(), 1);
        EXPECT_FALSE(is_stop_event_set(*task));
        EXPECT_EQ(task->Restart(), E_FAIL);
        EXPECT_EQ(task->Stop(), S_OK);
        // Stop returns only when the run is over, so the event and IsRunning can be checked at
        // once, without polling.
        EXPECT_TRUE(is_stop_event_set(*task));
        EXPECT_EQ(task->IsRunning(), 0);
        // A second Stop after a stopped run gives E_UNEXPECTED, whereas a task that never started
        // or has completed answers S_OK.
        EXPECT_EQ(task->Stop(), E_UNEXPECTED);
        // The second run is slowed again so that the next pass still finds it running. The third,
        // started in pass 2, has no limit and can complete.
        limit_speed(*task, run == 1 ? 500 : ISpeedLimit::unlimited);
        EXPECT_EQ(task->Start(), S_OK);
    }
    client.wait_for_end(task.get(), 3);
    EXPECT_THAT(client.ends(task.get()), ElementsAre(EXIT_STOPPED, EXIT_STOPPED, EXIT_COMPLETED));
    EXPECT_TRUE(has_arrived());
}

TEST_F(a_task, restarts_after_its_end_when_asked_on_the_frame_thread) {
    const com_ptr<IP2spTask6> task = start_slow_task(order());
    client.host().run([&] {
        // Stop and Start are both accepted within one block on the frame thread. The new run must
        // still follow the end of the old one, which the order of the two recorded ends shows.
        EXPECT_EQ(task->Stop(), S_OK);
        task->SetSpeedLimit(ITask::download_limit, nullptr);
        EXPECT_EQ(task->Start(), S_OK);
    });
    client.wait_for_end(task.get(), 2);
    EXPECT_THAT(client.ends(task.get()), ElementsAre(EXIT_STOPPED, EXIT_COMPLETED));
}

TEST_F(a_task, counts_as_started_while_its_start_waits_for_the_frame_thread) {
    const com_ptr<IP2spTask6> task = start_slow_task(order());
    task->Stop();
    task->SetSpeedLimit(ITask::download_limit, nullptr);
    client.host().run([&] {
        // The join keeps the frame thread busy until Start has returned. A Start that waited for
        // that thread would hang here.
        std::jthread([&] { EXPECT_EQ(task->Start(), S_OK); }).join();
        EXPECT_FALSE(is_stop_event_set(*task));
        EXPECT_EQ(task->Stop(), S_OK); // must not overtake that start
    });
    // The first end belongs to the Stop before the block, so the run that was started inside it is
    // the second.
    EXPECT_EQ(client.wait_for_end(task.get(), 2), EXIT_STOPPED);
}

TEST_F(a_task, lets_a_stop_wait_for_the_run_of_a_pending_restart_too) {
    const com_ptr<IP2spTask6> task = start_slow_task(order());
    // Declared outside the block, so that it is joined only after the frame thread is free again,
    // and before the task pointer goes. Its Stop must outlast the run that the pending Start
    // brings.
    std::jthread stopper;
    client.host().run([&] {
        task->Stop();
        task->Start();
        stopper = std::jthread([&] {
            EXPECT_EQ(task->Stop(), S_OK);
            EXPECT_EQ(task->IsRunning(), 0);
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(20)); // so that it mostly precedes the end
    });
}

TEST_F(a_task, that_cannot_be_continued_ends_after_a_start_on_the_frame_thread) {
    leave_unfinished(order());
    const com_ptr<IP2spTask6> first = client.open(order()); // keeps the progress file to itself
    const com_ptr<IP2spTask6> second = client.open(order());
    client.host().run([&] {
        // Start succeeds although the progress file is taken. The failure comes as an end, and not
        // before this block has returned.
        EXPECT_EQ(second->Start(), S_OK);
        EXPECT_THAT(client.ends(second.get()), IsEmpty());
    });
    EXPECT_EQ(client.wait_for_end(second.get()), EXIT_FAILED);
    EXPECT_EQ(result_code_of(*second), 10002);
}

TEST_F(a_task, runs_to_its_end_when_released_and_is_gone_then) {
    const auto sink = platform::make_object<task_sink>([](const std::string&) {});
    // Release returns the count that remains, so the pair reads the current count. A result of 1
    // means that only this test still holds the sink.
    const auto references = [&] { return sink->AddRef(), sink->Release(); };
    com_ptr<IP2spTask6> task = client.open(order());
    // Once the task is released, this pointer serves merely as the key to the client's records and
    // is not dereferenced.
    const IP2spTask* const released = task.get();
    task->Advise(sink.get());
    task->Start();
    task = nullptr;
    EXPECT_EQ(client.wait_for_end(released), EXIT_COMPLETED);
    EXPECT_TRUE(has_arrived());
    wait_until([&] { return references() == 1; });
}

TEST_F(a_task, may_be_started_while_its_client_holds_a_lock_that_the_sink_takes) {
    std::mutex lock;
    client.on_started = [&](IP2spTask&) { const std::scoped_lock guard(lock); };
    const com_ptr<IP2spTask6> task = client.open(order());
    {
        // The sink needs this lock too, so Start must neither call it directly nor wait for it.
        // StopAsync is used because Stop would wait for a run whose start notice is blocked here.
        const std::scoped_lock guard(lock);
        task->Start();
        task->StopAsync();
    }
    client.wait_for_end(task.get());
}

TEST_F(a_task, begins_as_a_pre_download_and_gets_its_place_later) {
    com_ptr<IP2spTask> created;
    ASSERT_EQ(client.service().CreatePreTask(STRING_EX(order().url), {}, created.out()), S_OK);
    const com_ptr<IP2spTask6> task = client.adopt(created.get());
    EXPECT_EQ(task->Resume(), S_OK);
    wait_until([&] { return info_of(*task).received_bytes != 0; });
    // Bytes have arrived by now, but without a folder and a name nothing may be on disk.
    EXPECT_THAT(names_on_disk(folder.native()), IsEmpty());
    task->SetStartParams({}, STRING_EX(folder.path("")), STRING_EX("named.bin"), 2);
    EXPECT_EQ(client.run(task), EXIT_COMPLETED);
    // The pre-download must not count as a run of its own.
    EXPECT_EQ(client.starts(task.get()), 1u);
    EXPECT_TRUE(has_arrived("named.bin"));
}

TEST_F(a_task, ends_with_its_host_and_may_be_held_beyond_it) {
    const com_ptr<IP2spTask6> running = start_slow_task(order());
    const com_ptr<IP2spTask6> idle = client.open(order("idle"));
    // The temporary com_ptr goes at once, so this task runs on with no holder in the test.
    const IP2spTask* const released = start_slow_task(order("released")).get();
    client.end_host();

    EXPECT_THAT(client.ends(running.get()), ElementsAre(EXIT_STOPPED));
    EXPECT_THAT(client.ends(released), ElementsAre(EXIT_STOPPED));
    // A task that never ran gets no end from the host either.
    EXPECT_THAT(client.ends(idle.get()), IsEmpty());
    EXPECT_EQ(running->IsRunning(), 0);
    EXPECT_EQ(info_of(*running).state, EXIT_STOPPED);
    EXPECT_EQ(running->Stop(), S_OK);
    EXPECT_EQ(running->Start(), E_FAIL);
    EXPECT_EQ(idle->Start(), E_FAIL);
    EXPECT_FALSE(client.open(order("late")));

    // A second client finishes the same order, so the first must have left nothing behind that
    // blocks the file.
    download_client next;
    EXPECT_EQ(next.run(next.open(order())), EXIT_COMPLETED);
    EXPECT_TRUE(has_arrived());
}

// Unloads the download manager when it gets a message.
class unloader final : public plugin_support::asyn_message_handler {
public:
    explicit unloader(running_host& host) : host_(host) {}

private:
    void on_message(std::uint32_t, std::intptr_t, std::intptr_t) override {
        host_->UnloadPlugin(STRING_EX("Ferrant.dll"));
    }
    void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}

    // Held by reference, so the host must outlive this object.
    running_host& host_;
};

TEST_F(a_task, that_has_completed_says_so_although_its_plug_in_goes_before_the_notice) {
    unloader unload(client.host());
    const com_ptr<IP2spTask6> task = client.open(order());
    const auto sink = platform::make_object<task_sink>([&](const std::string& event) {
        // Posting defers the unloading to a later message, so the plug-in is not taken away from
        // under the sink call that is in progress.
        if (event == "pipe closed") unload.post_message(0, 0, 0); // while the file is being finished
    });
    task->Advise(sink.get());
    EXPECT_EQ(client.run(task), EXIT_COMPLETED);
    client.host().run([] {});
    EXPECT_EQ(info_of(*task).state, EXIT_COMPLETED);
    EXPECT_EQ(task->Restart(), E_FAIL);
    EXPECT_TRUE(has_arrived());
}

TEST(in_ui_mode, another_thread_drives_a_task_and_is_not_left_waiting_when_the_host_ends) {
    const nginx_server server;
    server.files().write("sample", sample_file(2'000'000));
    const scratch_folder folder;
    ui_thread ui;
    // Optional, because the client has to be constructed on the ui thread, inside the block below.
    std::optional<download_client> client;
    ui.run([&] { client.emplace(std::vector<setting_value>{{"asyn_frame", "run_in_ui_thread", 1}}); });
    plugin_support::module_setting.set_int64("asyn_frame", "run_in_ui_thread", 0); // for later tests' hosts
    const com_ptr<IP2spTask6> task = client->open({server.url("sample"), folder.path("")});
    // Slow enough that no run completes, as the check for nothing but EXIT_STOPPED requires.
    limit_speed(*task, 500);
    {
        // Loops until Start is refused, which happens once the host has ended. The jthread is
        // joined at the end of this scope, so a Start or Stop left waiting would make the test
        // hang here.
        const std::jthread caller([&] {
            while (task->Start() == S_OK) EXPECT_EQ(task->Stop(), S_OK);
        });
        client->wait_for_end(task.get(), 5);
        ui.run([&] { client->end_host(); });
    }
    EXPECT_THAT(client->ends(task.get()), testing::Each(EXIT_STOPPED));
    // Every start must have its end, also the one that the end of the host cut short.
    EXPECT_EQ(client->ends(task.get()).size(), client->starts(task.get()));
}

} // namespace
} // namespace ferrant
