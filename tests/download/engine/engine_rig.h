// The engine of one task, under an owner of the test's and with a hub of its own.
#pragma once

#include "download/engine/engine_fixture.h"
#include "download/hub/test_hub.h"
#include "download/tasks/engine/p2s_task_event_handler.h"
#include "plugin_support/com/plugin_object.h"

#include <semaphore>

namespace ferrant {

inline plugin_support::url_record parsed(const std::string& url) {
    plugin_support::url_record record;
    plugin_support::parse_url(url, record);
    return record;
}

class recording_owner final : public platform::com_object<IUnknown>, public engine_owner {
public:
    std::vector<std::string> events;
    std::counting_semaphore<> files_created{0}, ends{0};
    std::function<void()> on_mirrors_open;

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
    void on_sub_task_created(ISubTask&) override {
        events.push_back("mirrors open");
        if (on_mirrors_open) on_mirrors_open();
    }
    void on_sub_task_closed(ISubTask&) override { events.push_back("mirrors closed"); }
    void on_hub_answer(const hub_info& answer) override {
        if (answer.knows_file()) events.push_back("hub answer");
    }
    void on_hub_failed() override { events.push_back("hub failed"); }
    void on_switch_task(const task_switch&) override {}
    void on_play_started(IUnknown&) override { events.push_back("plays"); }
    void on_play_ended(play_end_reason reason) override {
        events.push_back("play ended " + std::to_string(static_cast<int>(reason)));
    }
};

class the_engine : public download_fixture {
protected:
    the_engine() {
        plugin_support::module_host = client.host().operator->();
        parameters.is_name_given = true;
        info.file_info_ptr()->set_folder(folder.path(""));
        info.file_info_ptr()->set_file_name("file");
        run([&] { engine.emplace(*owner, info, parameters); });
    }
    ~the_engine() override {
        run([&] { engine.reset(); });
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
    test_hub hub;
    task_information info;
    task_parameters parameters{parsed("http://ann:secret@" + host + "/sample?sessionid=secret&fn=a"),
                               parsed("http://ann:secret@page/")};
    std::optional<p2s_task_event_handler> engine;
};

} // namespace ferrant
