// Streams, which a media module downloads, and the switch between it and the download manager.
#include "download/service/download_fixture.h"
#include "download/tasks/task/forwarding_task.h"
#include "interfaces/tasks/media_module.h"
#include "interfaces/tasks/p2sp_task_events.h"
#include "interfaces/tasks/rix_controller.h"
#include "platform/com/com_object.h"

namespace ferrant {
namespace {

using plugin_support::STRING_EX;
using testing::ElementsAre;

// A task of the media module that runs until the test ends it. Frame thread only.
class fake_stream_task final : public forwarding_task, public IP2spEventsHolder {
public:
    void end(exit_type type) { holder_->OnTaskEvent(this, type); }
    void switch_to(const download_order& next) {
        sink_.as<IP2spTaskEventsEx>()->OnSwitchTask(STRING_EX(next.url), {}, {}, STRING_EX(next.folder),
                                                    STRING_EX(next.name), {});
    }

    HRESULT QueryInterface(const guid& id, void** out) override {
        *out = platform::find_interface<IP2spTask5, IP2spEventsHolder>(*this, id);
        return *out ? S_OK : E_NOINTERFACE;
    }
    std::uint32_t AddRef() override { return 2; }
    std::uint32_t Release() override { return 1; }

    HRESULT SetEventsHolder(IP2spEvents* holder) override { return holder_ = holder, S_OK; }
    HRESULT ClearEventsHolder(IP2spEvents*) override { return SetEventsHolder(nullptr); }
    HRESULT Advise(IP2spTaskEvents* sink) override { return sink_ = sink, S_OK; }
    HRESULT Unadvise(IP2spTaskEvents*) override { return Advise(nullptr); }
    HRESULT Start() override { return is_started = true, holder_->OnTaskStarted(this); }
    HRESULT Resume() override { return Start(); }
    HRESULT Stop() override { return S_OK; }
    HRESULT StopAsync() override { return S_OK; }
    std::int32_t IsRunning() override { return 0; }
    HRESULT GetTaskInfo(task_info* info) override { return info->file_size = size, S_OK; }

    std::atomic<bool> is_started = false;
    std::uint64_t size = 77;

private:
    com_ptr<IP2spTask5> inner() const override { std::abort(); } // no other call is expected
    bool is_switching() const override { return false; }

    IP2spEvents* holder_ = nullptr;
    com_ptr<IP2spTaskEvents> sink_;
};

class fake_media_module final : public platform::com_object<IMediaModule> {
public:
    HRESULT Reserved3() override { return E_NOTIMPL; }
    HRESULT CreateTask(tagSTRING url, tagSTRING, tagSTRING, tagSTRING, tagSTRING, IUnknown** made) override {
        return create("new ", url, made);
    }
    HRESULT CreatePreTask(tagSTRING url, tagSTRING, IUnknown** made) override {
        return create("pre ", url, made);
    }
    HRESULT ContinueTask(tagSTRING url, tagSTRING, tagSTRING, tagSTRING, tagSTRING, std::int32_t,
                         IUnknown** made) override {
        return create("continued ", url, made);
    }

    fake_stream_task task;
    std::vector<std::string> requests;
    bool fails = false;

private:
    HRESULT create(const std::string& kind, tagSTRING url, IUnknown** made) {
        if (fails) return E_FAIL;
        requests.push_back(kind + std::string(url.view()));
        *made = static_cast<IP2spTask5*>(&task);
        return S_OK;
    }
};

class with_a_media_module : public download_fixture {
protected:
    with_a_media_module() { client.host()->RegisterObject(SID_MediaModule, module.get()); }
    ~with_a_media_module() override {
        client.host()->UnregisterObject(SID_MediaModule);
        client.end_host();
    }

    // Returns a running stream that has asked to be carried on from the server's file.
    com_ptr<IP2spTask6> start_switch_to_file() {
        const com_ptr<IP2spTask6> task = open(stream_url);
        client.host().run([&] {
            task->Start();
            module->task.switch_to(order());
        });
        return task;
    }
    com_ptr<IP2spTask6> open(const std::string& url) {
        return client.open({url, folder.path(""), "file", false});
    }
    void end_stream(exit_type type) {
        client.host().run([&] { module->task.end(type); });
    }

    const std::string stream_url = "rtsp://127.0.0.1/film";
    const nginx_server redirector{{.directives = "return 302 " + stream_url + ';'}};
    const com_ptr<fake_media_module> module = platform::make_object<fake_media_module>();
};

TEST_F(with_a_media_module, a_redirect_to_a_stream_is_one_run) {
    const com_ptr<IP2spTask6> task = open(redirector.url("film"));
    task->Start();
    wait_until([&] { return module->task.is_started.load(); });
    end_stream(EXIT_COMPLETED);
    EXPECT_THAT(module->requests, ElementsAre("new " + stream_url));
    EXPECT_EQ(client.starts(task.get()), 1u);
    EXPECT_THAT(client.ends(task.get()), ElementsAre(EXIT_COMPLETED));
}

TEST_F(with_a_media_module, a_pre_download_stays_one_when_it_switches) {
    com_ptr<IP2spTask> task;
    client.service().CreatePreTask(STRING_EX(redirector.url("film")), {}, task.out());
    task->Resume();
    wait_until([&] { return module->task.is_started.load(); });
    end_stream(EXIT_STOPPED);
    EXPECT_THAT(module->requests, ElementsAre("pre " + stream_url));
}

TEST_F(with_a_media_module, a_switch_that_finds_no_task_fails_the_run) {
    module->fails = true;
    EXPECT_EQ(client.run(open(redirector.url("film"))), EXIT_FAILED);
}

TEST_F(with_a_media_module, the_shell_answers_during_a_switch_and_the_file_arrives) {
    const com_ptr<IP2spTask6> task = start_switch_to_file();
    module->task.size = 0;
    EXPECT_EQ(task->IsRunning(), 1);
    EXPECT_EQ(info_of(*task).file_size, 77u);
    EXPECT_EQ(task->Restart(), E_FAIL);
    end_stream(EXIT_STOPPED);
    EXPECT_EQ(client.wait_for_end(task.get()), EXIT_COMPLETED);
    EXPECT_EQ(client.starts(task.get()), 1u);
    EXPECT_TRUE(has_arrived());
}

TEST_F(with_a_media_module, a_stop_cancels_a_switch) {
    const com_ptr<IP2spTask6> task = start_switch_to_file();
    EXPECT_EQ(task->StopAsync(), S_OK);
    end_stream(EXIT_STOPPED);
    EXPECT_THAT(client.ends(task.get()), ElementsAre(EXIT_STOPPED));
    EXPECT_EQ(task->IsRunning(), 0);
}

TEST_F(with_a_media_module, the_files_decide_who_continues_a_task) {
    leave_unfinished(order());
    EXPECT_EQ(info_of(*open(stream_url)).file_size, content.size());
    std::filesystem::remove(folder.native() / "file.vq");
    folder.write("file.vq/part");
    open(redirector.url("film"));
    EXPECT_THAT(module->requests, ElementsAre("continued " + order().url));
}

struct fake_controller final : platform::com_object<IRixController> {
    HRESULT Reserved3() override { return E_NOTIMPL; }
    HRESULT OnPlayStarted(IP2spTask* task, IUnknown*) override {
        return notices.emplace_back(task, -1), S_OK;
    }
    HRESULT OnPlayEnded(IP2spTask* task, std::int32_t reason) override {
        return notices.emplace_back(task, reason), S_OK;
    }

    std::vector<std::pair<IP2spTask*, std::int32_t>> notices; // with -1 for a start
};

class with_a_controller : public download_fixture {};

TEST_F(with_a_controller, play_mode_is_announced_for_the_task_that_the_client_holds) {
    const auto controller = platform::make_object<fake_controller>();
    client.host()->RegisterObject(SID_RixController, controller.get());
    const com_ptr<IP2spTask6> task = start_slow_task(order());
    task->SetDispatchMode(1);
    task->Stop();
    EXPECT_THAT(controller->notices,
                ElementsAre(testing::Pair(task.get(), -1), testing::Pair(task.get(), 3)));
}

} // namespace
} // namespace ferrant
