// The engine under an owner of the test's: what it reports, and what it leaves to those who hold its parts.
#include "download/engine/engine_fixture.h"
#include "download/hub_protocol/backend_agents.h"
#include "download/tasks/engine/p2s_task_event_handler.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/host_access/setting.h"

#include <semaphore>

namespace ferrant {
namespace {

using plugin_support::STRING_EX;
using testing::ElementsAre;
using testing::IsEmpty;

plugin_support::url_record parsed(const std::string& url) {
    plugin_support::url_record record;
    plugin_support::parse_url(url, record);
    return record;
}

class recording_owner final : public platform::com_object<IUnknown>, public engine_owner {
public:
    std::vector<std::string> events;
    std::counting_semaphore<> files_created{0}, ends{0};

private:
    com_ptr<IUnknown> hold() override { return this; }
    void reset_for_restart() override {}
    void on_started() override { events.push_back("started"); }
    void on_ended(exit_type type) override {
        events.push_back("ended " + std::to_string(type));
        ends.release();
    }
    void on_pipe_created(IDataPipe&) override {}
    void on_pipe_closed(IDataPipe&) override {}
    void on_file_created(const std::string&, std::uint64_t) override { files_created.release(); }
    void on_file_size(std::uint64_t) override {}
    void on_content_reset() override {}
    void on_switch_task(const task_switch&) override {}
    void on_play_started(IUnknown&) override { events.push_back("plays"); }
    void on_play_ended(play_end_reason reason) override {
        events.push_back("play ended " + std::to_string(static_cast<int>(reason)));
    }
};

// Stands in for the engine of a single run.
struct run_listener final : task_run::listener {
    void on_file_result(file_operation, task_error error) override { EXPECT_EQ(error, no_task_error); }
    void on_writes_done() override {}
    void on_file_complete() override { completions.release(); }
    void on_stream_redirect(const redirect_record&) override {}
    speed_limit_adapter& download_limiter() override { return limiter; }

    speed_limit_adapter limiter;
    std::counting_semaphore<> completions{0};
};

struct recording_hub final : statistic_report_handler {
    void send_report(cmd_report_res_quality report) override { reports.push_back(std::move(report)); }

    std::vector<cmd_report_res_quality> reports;
};

class the_engine : public download_fixture {
protected:
    the_engine() {
        plugin_support::module_host = client.host().operator->();
        set_statistic_report_handler(hub);
        parameters.is_name_given = true;
        info.file_info_ptr()->set_folder(folder.path(""));
        info.file_info_ptr()->set_file_name("file");
        run([&] { engine.emplace(*owner, info, parameters); });
    }
    ~the_engine() override {
        run([&] { engine.reset(); });
        release_backend_agents();
        plugin_support::module_host = nullptr;
    }

    void run(const std::function<void()>& action) { client.host().run(action); }

    // Returns when the files exist, and some time has passed. The download would need minutes more.
    void start_slowly() {
        run([&] { engine->get_download_limiter()->SetLimit(4000); });
        run([&] { engine->on_start(); });
        owner->files_created.acquire();
        const std::uint32_t now = platform::tick();
        wait_until([&] { return platform::tick() - now > 20; });
    }
    void stop() {
        run([&] { engine->on_stop(); });
        owner->ends.acquire();
    }
    void finish() {
        run([&] { engine->get_download_limiter()->SetLimit(ISpeedLimit::unlimited); });
        owner->ends.acquire();
    }

    const std::string host = "127.0.0.1:" + std::to_string(server.port());
    const com_ptr<recording_owner> owner = platform::make_object<recording_owner>();
    const std::shared_ptr<recording_hub> hub = std::make_shared<recording_hub>();
    task_information info;
    task_parameters parameters{parsed("http://ann:secret@" + host + "/sample?sessionid=secret&fn=a"),
                               parsed("http://ann:secret@page/")};
    std::optional<p2s_task_event_handler> engine;
};

TEST_F(the_engine, reports_the_quality_of_a_run_once_and_without_secrets) {
    start_slowly();
    run([&] {
        engine->on_stop();
        engine->on_stop();
    });
    owner->ends.acquire();
    ASSERT_EQ(hub->reports.size(), 1u);
    const cmd_report_res_quality& report = hub->reports.front();
    EXPECT_EQ(report.file_size, content.size());
    ASSERT_EQ(report.resources.size(), 1u);
    const auto& origin = report.resources.front();
    EXPECT_EQ(std::tie(origin.url, origin.redirected_url, origin.referrer),
              std::tuple("http://" + host + "/sample?sessionid=&fn=a", "", "http://page/"));
    EXPECT_EQ(origin.bytes, info.resources.get_totals().received_bytes);
}

TEST_F(the_engine, tells_when_playing_starts_and_ends_and_reports_no_quality_then) {
    run([&] { engine->set_dispatch_mode(dispatch_mode_play); });
    start_slowly();
    run([&] {
        for (const std::int32_t mode : {dispatch_mode_play, 0, dispatch_mode_play})
            engine->set_dispatch_mode(mode);
    });
    finish();
    EXPECT_THAT(owner->events,
                ElementsAre("started", "plays", "play ended 0", "plays", "play ended 1", "ended 11"));
    EXPECT_THAT(hub->reports, IsEmpty());
}

TEST_F(the_engine, lets_a_stop_cover_a_restart_that_still_waits) {
    start_slowly();
    run([&] {
        engine->on_stop();
        engine->restart();
        engine->on_stop();
    });
    owner->ends.acquire();
    owner->ends.acquire();
    EXPECT_THAT(owner->events, ElementsAre("started", "ended 10", "started", "ended 10"));
}

TEST_F(the_engine, fails_without_a_dispatcher) {
    run([&] { plugin_support::module_host = nullptr; });
    run([&] { engine->on_start(); });
    owner->ends.acquire();
    EXPECT_THAT(owner->events, ElementsAre("started", "ended 12"));
}

TEST_F(the_engine, notices_that_no_source_is_left_whatever_its_period) {
    plugin_support::module_setting.set_int64("task_control", "timer_slice", 0);
    std::filesystem::remove(server.files().native() / "sample");
    run([&] { engine->on_start(); });
    owner->ends.acquire();
    EXPECT_THAT(owner->events, ElementsAre("started", "ended 12"));
}

// The run gets its resources without hearing that the hub has answered.
TEST_F(the_engine, holds_a_small_file_back_until_only_its_origin_counts) {
    const std::string small = content.substr(0, 300);
    server.files().write("sample", small);
    run_listener listener;
    std::optional<task_run> held;
    run([&] {
        held.emplace(listener, *owner, info, parameters);
        ASSERT_TRUE(held->create_dispatcher());
        held->store().set_dispatcher(held->dispatcher()->get());
    });
    for (bool waits = false; !waits;) run([&] { waits = held->files().is_waiting_for_hub(); });
    run([&] {
        EXPECT_FALSE(info.is_data_started);
        parameters.mode = resource_mode::origin_only;
        held->fetch_whole_file();
    });
    listener.completions.acquire();
    run([&] {
        EXPECT_TRUE(held->files().finish_files());
        held.reset();
    });
    EXPECT_EQ(content_on_disk(folder.native() / "file"), small);
}

TEST_F(the_engine, leaves_a_dispatcher_and_an_output_that_do_nothing) {
    start_slowly();
    com_ptr<IDispatcherBridge> dispatcher;
    com_ptr<IDataOutput> output;
    com_ptr<IResource> origin;
    run([&] {
        dispatcher = engine->get_dispatcher();
        output = engine->get_data_output();
        origin = &engine->get_origin_resource();
    });
    stop();
    const std::string data = content_on_disk(folder.native() / "file.vq");
    const auto use_them = [&] {
        dispatcher->AddResource(origin.get());
        dispatcher->DispatchRanges(0, nullptr);
        std::uint32_t pipes = 1;
        dispatcher->GetPipeCount(&pipes);
        EXPECT_EQ(pipes, 0u);
        EXPECT_EQ(output->Write(1'000'000, 4, "junk", STRING_EX("")), S_OK);
    };
    run([&] {
        use_them();
        engine.reset();
        use_them();
        dispatcher = nullptr;
    });
    EXPECT_TRUE(content_on_disk(folder.native() / "file.vq") == data);
}

TEST_F(the_engine, lets_the_input_of_its_client_read_the_finished_file) {
    start_slowly();
    com_ptr<IDataInput> input;
    run([&] { input = engine->get_client_input(); });
    finish();
    std::string read(1000, '\0');
    std::uint32_t bytes = 0;
    wait_until([&] {
        run([&] { input->Read(1'500'000, read.data(), 1000, 0, &bytes); });
        return bytes != 0;
    });
    EXPECT_EQ(read, content.substr(1'500'000, 1000));
    run([&] { input = nullptr; });
}

} // namespace
} // namespace ferrant
