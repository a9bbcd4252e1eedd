#pragma once

#include "download/client/own_download_manager.h"
#include "download/engine/engine_fixture.h"
#include "download/hub/test_hub.h"
#include "interfaces/cache/data_output.h"
#include "interfaces/dispatcher/dispatcher_bridge.h"
#include "interfaces/dispatcher/dispatcher_bridge_getter.h"
#include "interfaces/host/connect_info.h"
#include "interfaces/tasks/sub_task.h"
#include "peers/test_authority.h"
#include "plugin_support/host_access/setting.h"

#include <list>
#include <regex>

namespace ferrant {

// nginx on a loopback address of its own, which sends one file.
struct file_server {
    nginx_server nginx;
    const std::string url = nginx.url("sample");

    file_server(const nginx_options& options, std::string_view content) : nginx(options) {
        nginx.files().write("sample", content);
    }

    // The log has a request only once that has ended.
    bool has_sent_data() const {
        static const std::regex answer("20[06] /sample [^ ]+ [1-9]");
        return std::regex_search(nginx.access_log(), answer);
    }
};

// Downloads of one file from several slow servers. The first to be added is the origin.
class several_sources : public testing::Test {
protected:
    static constexpr const char* slow = "limit_rate 4m;"; // so that no server sends the file alone

    // With the test's own code, the hub can name mirrors.
    explicit several_sources(bool has_hub = true) : client({}, has_hub ? own_download_manager() : nullptr) {
        plugin_support::module_setting.set_string("ssl", "ca_file", authority.ca_file());
    }

    file_server& add(std::string_view content, const std::string& directives = slow, bool is_secure = false) {
        const std::string address = "127.0.0." + std::to_string(servers.size() + 2);
        return servers.emplace_back(
            nginx_options{.certificate = is_secure ? authority.issue({.names = "IP:" + address}) : "",
                          .directives = directives,
                          .address = address},
            content);
    }
    std::vector<std::string> urls_of_mirrors() const {
        std::vector<std::string> urls;
        for (const file_server& server : servers) urls.push_back(server.url);
        urls.erase(urls.begin());
        return urls;
    }

    // Has the hub know the file, at this level, and these mirrors.
    void tell_hub(std::int32_t level) { tell_hub(level, urls_of_mirrors()); }
    void tell_hub(std::int32_t level, const std::vector<std::string>& mirrors) {
        hub.by_url = [=](const cmd_query&) {
            hub_info info = info_of_file(file, level);
            for (const std::string& url : mirrors) info.resources.push_back(mirror_at(url));
            return hub_answer{info};
        };
    }

    com_ptr<IP2spTask6> open() { return open(servers.front().url); }
    com_ptr<IP2spTask6> open(const std::string& url) {
        return client.open({.url = url, .folder = folder.path(""), .searches = true});
    }

    // Has a sub-task fetch this range of a running task's file from the mirrors, whose files hold only that.
    // A task's own speed limit does not count for it.
    com_ptr<IP2spSubTask4> start_sub_task(IP2spTask6& task, range part,
                                          const std::vector<std::string>& mirrors,
                                          ISpeedLimit* limit = nullptr) {
        com_ptr<IP2spSubTask> made;
        client.host().run([&] {
            com_ptr<IDispatcherBridge> dispatcher;
            com_ptr<IDataOutput> output;
            com_ptr<IConnectInfo> log;
            com_ptr<IP2spTask6>(&task).as<IDispatcherBridgeGetter>()->GetDispatcherBridge(dispatcher.out());
            task.GetDataOutput(output.out(), 0);
            task.GetConnectInfo(log.out());
            ASSERT_EQ(client.service().CreateSubTaskByCid({}, {}, part.pos(), part.length(), log.get(),
                                                          dispatcher.get(), output.get(), nullptr, 0, 0, 0,
                                                          made.out()),
                      S_OK);
            for (const std::string& url : mirrors) {
                const server_source source{.url = plugin_support::STRING_EX(url)};
                EXPECT_EQ(made.as<IP2spSubTask4>()->AddServerResource(&source), S_OK);
            }
            if (limit) made->SetSpeedLimit(ITask::download_limit, limit);
            EXPECT_EQ(made->Start(), S_OK);
        });
        return made.as<IP2spSubTask4>();
    }

    static inline const std::string file = sample_file(12'000'000);

    test_authority authority;
    std::list<file_server> servers;
    const scratch_folder folder;
    test_hub hub;
    download_client client;
};

} // namespace ferrant
