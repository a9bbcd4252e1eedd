#pragma once

#include "download/client/download_client.h"
#include "download/tasks/content_ids/sample_file.h"
#include "interfaces/frame/asyn_frame.h"
#include "interfaces/frame/speed_limit.h"
#include "peers/nginx_server.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/com/string_ex.h"

#include <gmock/gmock.h>
#include <thread>

namespace ferrant {

// Returns once the condition holds.
template <class Condition>
void wait_until(const Condition& condition) {
    while (!condition()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// Gives the task a speed limit of its own, in bytes per second.
inline com_ptr<ISpeedLimit> limit_speed(IP2spTask& task, std::uint32_t speed) {
    com_ptr<ISpeedLimit> limit;
    plugin_support::module_frame->CreateSpeedLimit(limit.out());
    limit->SetLimit(speed);
    EXPECT_EQ(task.SetSpeedLimit(ITask::download_limit, limit.get()), S_OK);
    return limit;
}

// A client with an empty folder, and a server with one file.
class download_fixture : public testing::Test {
protected:
    download_fixture() { server.files().write("sample", content); }

    download_order order(const std::string& name = "file") const {
        return {server.url("sample"), folder.path(""), name};
    }

    // Starts a task that would need an hour, and returns when its files exist.
    com_ptr<IP2spTask6> start_slow_task(const download_order& wanted) {
        const com_ptr<IP2spTask6> task = client.open(wanted);
        const com_ptr<ISpeedLimit> limit = limit_speed(*task, 4000);
        EXPECT_EQ(task->Start(), S_OK);
        wait_until([&] { return info_of(*task).is_file_created; });
        limit->SetLimit(500);
        return task;
    }

    // Leaves the files of a download that was stopped.
    void leave_unfinished(const download_order& wanted) {
        const com_ptr<IP2spTask6> task = start_slow_task(wanted);
        EXPECT_EQ(task->Stop(), S_OK);
        EXPECT_EQ(client.wait_for_end(task.get()), EXIT_STOPPED);
    }

    bool has_arrived(const std::string& name = "file") const {
        return content_on_disk(folder.native() / name) == content;
    }

    static inline const std::string content = sample_file(2'000'000);
    const nginx_server server;
    const scratch_folder folder;
    download_client client;
};

} // namespace ferrant
