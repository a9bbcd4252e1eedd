// Downloads that are interrupted half-way, and go on without asking again for what they have saved.
#include "download/engine/engine_fixture.h"
#include "download/tasks/progress/cfg_format.h"
#include "platform/files/path.h"
#include "plugin_support/files/paths.h"

#include <regex>

namespace ferrant {
namespace {

using testing::ElementsAre;

class an_interrupted_download : public testing::Test {
protected:
    an_interrupted_download() { server.files().write("sample", content); }

    // Returns what the progress file names.
    range_queue saved() const {
        const std::string bytes = content_on_disk(folder.native() / "file.vq.cfg");
        cfgdata_info record;
        if (!bytes.empty()) decode_cfg(bytes, record);
        return record.ranges.downloaded;
    }
    void wait_for_half() const {
        wait_until([&] { return saved().total_length() >= 2'000'000; });
    }
    com_ptr<IP2spTask6> start_and_wait_for_half() {
        const com_ptr<IP2spTask6> task = client->open(order);
        task->SetConnectionLimits(0, 1, 0); // retries every second, for ever
        task->Start();
        wait_for_half();
        return task;
    }
    void start_client() {
        client.emplace(std::vector<setting_value>{{"CFileIoSystemImp", "flush_threshold", 1}});
    }

    // Continues the download with a new task.
    void expect_it_to_go_on() {
        const range_queue before = saved();
        const com_ptr<IP2spTask6> task = client->open(order);
        ASSERT_EQ(client->run(task), EXIT_COMPLETED);
        EXPECT_EQ(info_of(*task).received_bytes + before.total_length(), content.size());
        expect_whole_file(*task, folder, content);
        expect_not_asked_again(before);
    }

    // The log has a request only once it has ended, and the first is missing if the server was killed.
    void expect_not_asked_again(const range_queue& before) const {
        const std::regex later_request("bytes=([1-9][0-9]*)-"), first_request("bytes=0-");
        std::string log;
        wait_until([&] { return std::regex_search(log = server.access_log(), later_request); });
        using matches = std::sregex_iterator;
        EXPECT_LE(std::distance(matches(log.begin(), log.end(), first_request), {}), 1) << log;
        for (matches request(log.begin(), log.end(), later_request); request != matches(); ++request)
            EXPECT_GE(std::stoull(request->str(1)), before.ranges().back().end()) << log;
    }

    const std::string content = sample_file(8'000'000);
    // The first request all but stalls half-way.
    nginx_server server{{.directives = R"(limit_rate_after 4m;
                                          if ($http_range = "bytes=0-") { set $limit_rate 10k; })"}};
    const scratch_folder folder;
    const download_order order{server.url("sample"), folder.path("")};
    std::optional<download_client> client;
};

TEST_F(an_interrupted_download, goes_on_after_a_stop_with_all_that_it_had_received) {
    start_client();
    const com_ptr<IP2spTask6> task = start_and_wait_for_half();
    task->Stop();
    EXPECT_EQ(client->wait_for_end(task.get()), EXIT_STOPPED);
    EXPECT_EQ(saved().total_length(), info_of(*task).received_bytes);
    expect_it_to_go_on();
}

TEST_F(an_interrupted_download, goes_on_after_its_host_has_ended) {
    start_client();
    start_and_wait_for_half();
    start_client();
    expect_it_to_go_on();
}

TEST_F(an_interrupted_download, goes_on_after_its_program_was_killed) {
    {
        const std::string path = platform::native_path(plugin_support::get_exe_dir() + "fetch_url").value();
        const running_program program("'" + path + "' " + order.url + " '" +
                                      (folder.native() / "file").string() +
                                      "' CFileIoSystemImp.flush_threshold=1");
        wait_for_half();
        program.kill_now();
    }
    start_client();
    expect_it_to_go_on();
}

TEST_F(an_interrupted_download, goes_on_in_the_same_run_when_its_server_is_back) {
    start_client();
    const com_ptr<IP2spTask6> task = start_and_wait_for_half();
    server.kill();
    const range_queue before = saved();
    server.start();
    client->wait_for_end(task.get());
    EXPECT_THAT(client->ends(task.get()), ElementsAre(EXIT_COMPLETED));
    expect_whole_file(*task, folder, content);
    expect_not_asked_again(before);
}

} // namespace
} // namespace ferrant
