// The engine under an owner of the test's: what it reports, and what it leaves to those who hold its parts.
#include "download/engine/engine_rig.h"
#include "plugin_support/host_access/setting.h"

namespace ferrant {
namespace {

using plugin_support::STRING_EX;
using testing::ElementsAre;
using testing::IsEmpty;

// Stands in for the engine of a single run.
struct run_listener final : task_run::listener {
    void on_file_result(file_operation, task_error error) override { EXPECT_EQ(error, no_task_error); }
    void on_writes_done() override {}
    void on_file_complete() override { completions.release(); }
    void on_stream_redirect(const redirect_record&) override {}
    void on_correction_failed() override { FAIL(); }
    speed_limit_adapter& download_limiter() override { return limiter; }
    std::string get_text() const override { return {}; }

    speed_limit_adapter limiter;
    std::counting_semaphore<> completions{0};
};

TEST_F(the_engine, reports_the_quality_of_a_run_once_and_without_secrets) {
    start_slowly();
    run([&] {
        engine->on_stop();
        engine->on_stop();
    });
    owner->ends.acquire();
    ASSERT_EQ(hub.qualities.size(), 1u);
    const cmd_report_res_quality& report = hub.qualities.front();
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
    EXPECT_THAT(hub.qualities, IsEmpty());
}

TEST_F(the_engine, hands_out_the_controls_of_each_run_that_plays) {
    run([&] { engine->set_dispatch_mode(dispatch_mode_play); });
    start_slowly();
    stop();
    run([&] { engine->restart(); });
    for (bool plays = false; !plays;) run([&] { plays = owner->events.back() == "plays"; });
    stop();
    EXPECT_THAT(owner->events, ElementsAre("started", "plays", "play ended 3", "ended 10", "started", "plays",
                                           "play ended 3", "ended 10"));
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
