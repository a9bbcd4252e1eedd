// Without settings there are no statistics, configuration and update servers.
#include "framework/own_names.h"
#include "interfaces/host/zu_data.h"
#include "interfaces/servers/peer_info_service.h"
#include "interfaces/servers/update_ctrl.h"
#include "interfaces/servers/zu_pfmc.h"
#include "peers/proxy_servers.h"
#include "support/known_peer.h"
#include "support/name_server.h"
#include "support/own_network.h"
#include "sync_engine/plugin/engine_test.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// A session in which everybody reports and asks. It runs inside a test.
class busy_session : public engine_test {
public:
    // Names other servers than the default ones.
    void set_servers() const {
        set("stat_server", "stat.test", "server");
        set("config_server", "config.test", "server");
        set("halvesta_update_server", "update.test", "halvesta_update");
    }

    // The engine finds its command server under the given name.
    void run(const std::string& server, const proxy_record& proxy) {
        set("halvesta_conn_server", server);
        start_host();
        engine_->SetProxy(&proxy, 0);
        host_->RegisterObject(peer_info_service::iid, platform::make_object<known_peer>().get());
        EXPECT_TRUE(host_service<IZuPfmc>());
        sign_up();
        log_in();
        com_ptr<IZuData> record;
        host_->CreateObject(CLSID_ZuData, IZuData::iid, record.out_void());
        const statistics_holder holder{.record = record.get()};
        engine_->ReportStatistics(&holder, /*flush=*/1);
        host_service<IUpdateCtrl>()->StartUpdate(update_mode::automatic);
        for (int i = 0; i < 10; ++i) pass(1000);
        stop_host();
        host_->UnregisterObject(peer_info_service::iid);
    }

private:
    void TestBody() override {}
};

TEST(default_servers, are_neither_looked_up_nor_named_to_a_proxy) {
    const bool is_permitted = run_in_own_network([] {
        name_server names("--log-queries --address=/#/127.0.0.1");
        const framework::own_names only("nameserver 127.0.0.1");
        const squid_server squid(squid_server::forwards::to_loopback);
        busy_session().run("storage.test", {});

        proxy_record proxy{.type = 2, .port = squid.port()};
        proxy.host.length = std::string("127.0.0.1").copy(proxy.host.data, 256);
        proxy.user.length = std::string(squid.user).copy(proxy.user.data, 256);
        proxy.password.length = std::string(squid.password).copy(proxy.password.data, 256);
        busy_session().run("127.0.0.1", proxy);
        busy_session named;
        named.set_servers();
        named.run("storage.test", {});

        const std::string queries = names.stop();
        for (const char* name : {"storage.test", "stat.test", "config.test", "update.test"})
            EXPECT_THAT(queries, HasSubstr("query[A] " + std::string(name) + ' '));
        EXPECT_THAT(squid.log(), HasSubstr("POST http://127.0.0.1:"));
        for (const char* name : {"stat.norvek", "config.norvek", "update.norvek"}) {
            EXPECT_THAT(queries, Not(HasSubstr(name)));
            EXPECT_THAT(squid.log(), Not(HasSubstr(name)));
        }
    });
    if (!is_permitted) GTEST_SKIP() << "no network of its own";
}

} // namespace
