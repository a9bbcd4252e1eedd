#include "download/service/download_fixture.h"
#include "peers/service_peers.h"
#include "plugin_support/host_access/setting.h"

namespace ferrant {
namespace {

using plugin_support::STRING_EX;

class dispatch_statistics : public download_fixture {
protected:
    dispatch_statistics() {
        store("env/statistic_down_dispatcher_switch", "1");
        for (const auto& [name, value] : statistics_.client_settings()) store(name, value);
        client.host()->LoadPlugin(STRING_EX("Corvale.dll"), "{E3732DC9-1F77-44DC-A332-A686A8745F9E}"_guid);
        client.host()->LoadPlugin(STRING_EX("stat.dll"), "{75CB3146-82EE-4C06-95DD-01B09FF38266}"_guid);
    }

    static void store(const std::string& name, const std::string& value) {
        const std::size_t slash = name.find('/');
        plugin_support::module_setting.set_string(name.substr(0, slash), name.substr(slash + 1), value);
    }

    service_peers statistics_{"--constant 7"};
};

TEST_F(dispatch_statistics, reach_the_statistics_server_without_secrets) {
    download_order wanted = order();
    wanted.url.insert(wanted.url.find("://") + 3, "me:secret@").append("?sessionid=secret");
    EXPECT_EQ(client.run(client.open(wanted)), EXIT_COMPLETED);

    const nlohmann::json report = statistics_.wait_for_request("statistics");
    EXPECT_EQ(report["module_name"], "down_dispatcher");
    EXPECT_EQ(report["stat_data_name"], "dispatch_stat");
    EXPECT_EQ(report.dump().find("secret"), std::string::npos);
    const nlohmann::json& record = report["stat_data"];
    EXPECT_EQ(record["task_url"], server.url("sample") + "?sessionid=");
    EXPECT_EQ(record["used_resource_list"]["0"]["resource_id"], record["task_url"]);
    const nlohmann::json& pipe = record["used_resource_list"]["0"]["pipe_list"]["0"];
    EXPECT_EQ(pipe["download_bytes"], content.size()) << report;
    EXPECT_EQ(pipe["ip"], 0x0100'007F); // 127.0.0.1
}

TEST_F(dispatch_statistics, do_not_keep_the_host_from_ending) {
    store("dispatch/output_dispatch_stat", "1");
    store("dispatch/output_dispatch_stat_path", folder.path());
    const com_ptr<IP2spTask6> task = start_slow_task(order());
    client.end_host();
    EXPECT_EQ(client.ends(task.get()), std::vector<std::int32_t>{EXIT_STOPPED});
    const std::vector<std::string> names = names_on_disk(folder.native());
    EXPECT_EQ(std::ranges::count_if(names, [](const auto& name) { return name.ends_with(".txt"); }), 1);
}

} // namespace
} // namespace ferrant
