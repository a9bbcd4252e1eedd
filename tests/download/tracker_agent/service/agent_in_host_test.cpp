// The tracker agent in the real host.
#include "download/tracker_agent/service/agent_host.h"
#include "download/tracker_agent/test_command.h"
#include "interfaces/frame/proxy_record.h"
#include "interfaces/host/peer_conf.h"
#include "interfaces/host/zu_data.h"
#include "interfaces/servers/back_agent.h"
#include "interfaces/servers/zu_statistics.h"
#include "peers/nginx_server.h"
#include "peers/proxy_servers.h"
#include "peers/service_peers.h"
#include "plugin_support/host_access/stat_data.h"
#include "support/environment.h"
#include "support/fast_clock.h"
#include "support/known_peer.h"

#include <future>

namespace corvale {
namespace {

// Keeps the first record that is reported, in its encoded form.
class first_record final : public platform::com_object<IZuStatistics> {
public:
    std::promise<std::string> reported;

private:
    HRESULT AddPassiveObject(IStatObject*) override { return E_NOTIMPL; }
    HRESULT RemovePassiveObject(IStatObject*) override { return E_NOTIMPL; }
    HRESULT AddStatObject(IStatObject*) override { return E_NOTIMPL; }
    HRESULT RemoveStatObject(IStatObject*) override { return E_NOTIMPL; }
    HRESULT ReportStatObject(guid, IStatObject*) override { return E_NOTIMPL; }
    HRESULT ReportData(std::uint32_t length, const char* module, IZuData* record) override {
        std::string text;
        plugin_support::CStringSetter setter(&text);
        record->Encode(&setter);
        if (!std::exchange(is_set_, true)) reported.set_value(std::string(module, length) + ' ' + text);
        return S_OK;
    }
    bool is_set_ = false;
};

TEST(tracker_agent, stores_the_configuration_that_the_server_has_for_this_peer) {
    const fast_clock fast(20);
    service_peers peers;
    peers.set({{"server", "config"},
               {"triples", {{"config", "id", "17"}, {"hub", "a", "first"}, {"hub", "a", "second"}}}});
    {
        const agent_host host(peers.client_settings());
        // By then the agent has looked for the service, and waits for it.
        std::this_thread::sleep_for(platform::real_time(1000));
        host->RegisterObject(peer_info_service::iid, platform::make_object<known_peer>().get());
        const nlohmann::json request = peers.wait_for_request("config");
        EXPECT_EQ(request.at("config_version"), "0");
        EXPECT_EQ(request.at("peer_id"), "0123456789ABCDEF");
        EXPECT_EQ(request.at("p2p_capability"), 105);
        const plugin_support::stat_data store(host.service<IPeerConf>().get());
        while (store.get_int("config", "updated", 0) != 1) std::this_thread::yield();
        host->UnregisterObject(peer_info_service::iid);
    }
    peers.set({{"server", "config"}}); // by its answer all requests have been counted
    const std::size_t asked = peers.requests("config").size();
    const agent_host restarted(peers.client_settings());
    const plugin_support::stat_data store(restarted.service<IPeerConf>().get());
    EXPECT_EQ(store.get_string("hub", "a", ""), "second");
    EXPECT_EQ(store.get_string("config", "id", ""), "17");
    EXPECT_EQ(peers.requests("config").size(), asked); // nobody describes this peer now
}

TEST(tracker_agent, reports_a_configuration_server_that_never_answers) {
    const fast_clock fast(50);
    service_peers peers;
    peers.set({{"server", "config"}, {"silent", true}});
    const agent_host host(peers.client_settings());
    const auto statistics = platform::make_object<first_record>();
    host->RegisterObject(IZuStatistics::iid, statistics.get());
    host->RegisterObject(peer_info_service::iid, platform::make_object<known_peer>().get());
    const std::string record = statistics->reported.get_future().get();
    peers.wait_for_request("config", 4);
    for (const char* part : {"tvproxy ", "14:config_cluster", "10:error_typei1e", "10:error_codei995e",
                             "14:m_failed_timesi1e", "11:internal_ipi16777343e"})
        EXPECT_THAT(record, testing::HasSubstr(part));
    host->UnregisterObject(peer_info_service::iid);
    host->UnregisterObject(IZuStatistics::iid);
}

// Sends a tracker command through the agent and returns its result.
std::int32_t send_through(const agent_host& host, std::uint16_t port,
                          const std::string& server = "127.0.0.1") {
    const com_ptr<IAsynFrame> frame = host.service<IAsynFrame>();
    const com_ptr<IBackAgent> agent = host.service<IBackAgent>();
    const auto command = platform::make_object<tracker_command>("text");
    com_ptr<ICommandSender> sender;
    std::promise<std::int32_t> end;
    command->on_end = [&](const outcome& result) { end.set_value(result.result); };
    framework::run_on(*frame, [&] {
        EXPECT_EQ(agent->CreateCommandSender(IBackAgent::tracker, static_cast<std::uint32_t>(server.size()),
                                             server.data(), port, sender.out()),
                  S_OK);
        sender->Open();
        sender->Send(command.get(), false);
    });
    const std::int32_t result = end.get_future().get();
    framework::run_on(*frame, [&] {
        sender = nullptr;
        command->on_end = [](const outcome&) {};
    });
    return result;
}

TEST(tracker_agent, uses_the_proxy_that_the_user_has_set) {
    service_peers peers;
    const squid_server squid(squid_server::forwards::to_loopback);
    const microsocks_server socks;
    const scratch_folder data; // so that no other test gets the proxy
    const environment settings({"XDG_CONFIG_HOME", "XDG_DATA_HOME"},
                               {{"XDG_CONFIG_HOME", data.native()}, {"XDG_DATA_HOME", data.native()}});
    {
        const agent_host earlier;
        plugin_support::stat_data(earlier.service<IStatDat>().get())
            .set_string("env", "proxy_info",
                        "2;127.0.0.1;" + std::to_string(squid.port()) + ";alice;sesame;0;");
    }
    const agent_host host;
    EXPECT_EQ(send_through(host, peers.port("tracker")), 0);
    EXPECT_TRUE(peers.wait_for_request("tracker").at("http").contains("via"));

    const auto set = [&](std::int32_t type, std::uint16_t port, const std::string& password) {
        proxy_record record{.type = type, .port = port};
        std::string("127.0.0.1").copy(record.host.data, 256);
        std::string("alice").copy(record.user.data, 256);
        password.copy(record.password.data, 256);
        return host.service<IBackAgent>()->SetProxy(&record);
    };
    set(2, squid.port(), "wrong");
    EXPECT_EQ(send_through(host, peers.port("tracker")), -1);
    set(1, socks.port(), "sesame");
    EXPECT_EQ(send_through(host, peers.port("tracker")), 0);
    set(1, 0, "sesame"); // no proxy can have this port: the old one stays
    EXPECT_EQ(send_through(host, peers.port("tracker")), 0);
    set(1, socks.port(), std::string(256, 'x')); // not terminated
    EXPECT_EQ(send_through(host, peers.port("tracker")), -1);
    set(0, 0, "");
    EXPECT_EQ(send_through(host, peers.port("tracker")), 0);
    EXPECT_EQ(send_through(host, 80, "stat.norvek.example"), -1);
}

TEST(tracker_agent, understands_a_web_server) {
    const nginx_server nginx(
        {.directives = "location / { try_files /reply =404; error_page 405 =200 /reply; }"});
    const agent_host host;
    EXPECT_EQ(send_through(host, nginx.port()), -1);

    std::string reply(100, '\0');
    auto length = static_cast<std::uint32_t>(reply.size());
    platform::make_object<whole_packet_command>("text")->Encode(reply.data(), &length);
    nginx.files().write("reply", reply.substr(0, length));
    EXPECT_EQ(send_through(host, nginx.port()), 0);
    EXPECT_THAT(nginx.access_log(), testing::StartsWith("404 /"));
}

TEST(tracker_agent, answers_what_it_can_do) {
    const agent_host host;
    const com_ptr<IBackAgent> agent = host.service<IBackAgent>();
    std::uint32_t version = 0;
    EXPECT_EQ(agent->GetCommandVersion(&version), S_OK);
    EXPECT_EQ(version, 101u);
    EXPECT_EQ(agent->IsListedExtension(3, "mp3"), 1);
    EXPECT_EQ(agent->IsListedExtension(3, "MP3"), 0);
    framework::run_on(*host.service<IAsynFrame>(), [&] {
        com_ptr<ICommandSender> first, second;
        EXPECT_EQ(agent->CreateCommandSender(1, 1, "h", 80, first.out()), E_FAIL);
        EXPECT_EQ(agent->GetStatisticsSender(first.out()), S_OK);
        EXPECT_EQ(agent->GetStatisticsSender(second.out()), S_OK);
        EXPECT_EQ(first, second);
        EXPECT_EQ(first->Open(), E_UNEXPECTED);
    });
}

// Either the host ends, or it unloads the agent alone and its frame goes on.
TEST(tracker_agent, closes_senders_that_are_kept_for_longer) {
    service_peers peers;
    const auto tracker = platform::make_object<tracker_command>("text");
    const auto seed = platform::make_object<seed_command>("text");
    seed->is_plain = true;
    tracker->on_end = seed->on_end = [](const outcome&) { ADD_FAILURE() << "a dropped command has ended"; };
    const struct {
        const char* server;
        sender_kind kind;
        IUnknown* command;
    } cases[] = {{"tracker", sender_kind::tracker, tracker.get()},
                 {"seed_udp", sender_kind::seed_datagrams, seed.get()}};
    for (const auto& [server, kind, command] : cases) {
        peers.set({{"server", server}, {"silent", true}});
        for (const std::size_t run : {1, 2}) {
            std::optional<agent_host> host(std::in_place);
            const com_ptr<IBackAgent> agent = host->service<IBackAgent>();
            com_ptr<ICommandSender> sender;
            framework::run_on(*host->service<IAsynFrame>(), [&] {
                agent->CreateCommandSender(kind, 9, "127.0.0.1", peers.port(server), sender.out());
                EXPECT_EQ(sender->Open(), S_OK);
                EXPECT_EQ(sender->Send(command, false), S_OK);
            });
            peers.wait_for_request(server, run);
            run == 1 ? host.reset() : void((*host)->UnloadPlugin(STRING_EX("Corvale.dll")));

            EXPECT_EQ(sender->Open(), E_UNEXPECTED);
            EXPECT_EQ(sender->Send(command, false), E_UNEXPECTED);
            EXPECT_EQ(sender->Cancel(command), E_UNEXPECTED);
            EXPECT_EQ(sender->Close(), E_UNEXPECTED);
            EXPECT_EQ(agent->CreateCommandSender(kind, 1, "h", 80, sender.out()), E_FAIL);
            EXPECT_EQ(agent->GetStatisticsSender(sender.out()), E_FAIL);
        }
    }
}

} // namespace
} // namespace corvale
