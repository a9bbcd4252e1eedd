// The handlers and web requests against the storage service, directly and through real proxies.
#include "peers/proxy_servers.h"
#include "peers/test_authority.h"
#include "support/storage_service.h"
#include "sync_engine/session/handlers/handler_rig.h"

namespace halvesta {
namespace {

using enum plugin_support::proxy_types;
using testing::ElementsAre;
using testing::Pair;

proxy_info proxy_at(std::int32_t type, const proxy_server& server,
                    const char* password = proxy_server::password) {
    return {type, "127.0.0.1", server.port(), proxy_server::user, password};
}

void expect_session(handler_rig& rig, const std::string& name) {
    SCOPED_TRACE(name);
    ASSERT_EQ(rig.register_and_log_in(name), "login ok");
    EXPECT_EQ(rig.outcome_of([&] { rig.activation->start(name); }), "activated");
    EXPECT_EQ(rig.outcome_of([&] { rig.ping->send(rig.outcomes.session.session_id, 0); }), "ping ok");
}

TEST(handlers_with_service, log_in_and_ping_on_every_route_without_tls) {
    const storage_service service;
    const microsocks_server socks;
    const squid_server squid(squid_server::forwards::to_loopback);
    handler_rig rig(service.port());
    expect_session(rig, "wrapped");
    rig.run([] { this_client.wrap_with_http = false; });
    expect_session(rig, "unwrapped");
    rig.proxy.apply({FTP_PROXY, "127.0.0.1", 1}, 0);
    expect_session(rig, "past an FTP proxy");
    rig.proxy.apply(proxy_at(SOCKS5_PROXY, socks), 0);
    expect_session(rig, "through SOCKS");
    rig.proxy.apply(proxy_at(HTTP_PROXY, squid), 0);
    expect_session(rig, "through HTTP");
    EXPECT_EQ(service.protocol_errors(), "");

    for (const proxy_info& proxy :
         {proxy_at(SOCKS5_PROXY, socks, "wrong"), proxy_at(HTTP_PROXY, squid, "wrong")}) {
        rig.proxy.apply(proxy, 0);
        EXPECT_EQ(rig.outcome_of([&] { rig.getstring->send("wrapped", rig.digest); }), "getstring failed 2");
    }
}

TEST(handlers_with_service, log_in_under_the_name_that_was_registered_whatever_it_holds) {
    const storage_service service;
    const squid_server squid(squid_server::forwards::to_loopback);
    handler_rig rig(service.port());
    rig.proxy.apply(proxy_at(HTTP_PROXY, squid), 0);
    for (const char* name : {"\"a'\\", "100%41", "a&b=c#d+e", "tab\t\r\n", "J\u00FCrgen \U0001F600"})
        expect_session(rig, name);
    EXPECT_EQ(service.protocol_errors(), "");
}

setting_values tls_settings(const test_authority& authority, const stunnel_server& tunnel) {
    return {{"halvesta/schema_type_protocol", "3"},
            {"halvesta/https_port", std::to_string(tunnel.port())},
            {"ssl/ca_file", authority.ca_file()}};
}

TEST(handlers_with_service, log_in_and_ping_over_tls_except_through_an_http_proxy) {
    const storage_service service;
    test_authority authority;
    const stunnel_server tunnel(authority.issue(), service.port());
    const microsocks_server socks;
    const squid_server squid(squid_server::forwards::to_loopback);
    handler_rig rig(service.port(), tls_settings(authority, tunnel));
    expect_session(rig, "wrapped");
    rig.run([] { this_client.wrap_with_http = false; });
    expect_session(rig, "unwrapped");
    rig.proxy.apply(proxy_at(SOCKS5_PROXY, socks), 0);
    expect_session(rig, "through SOCKS");
    rig.proxy.apply(proxy_at(HTTP_PROXY, squid), 0); // back to the plain port
    expect_session(rig, "through HTTP");
}

TEST(handlers_with_service, refuse_a_certificate_for_another_name) {
    const storage_service service;
    test_authority authority;
    const stunnel_server tunnel(authority.issue({.names = "DNS:other.example"}), service.port());
    const microsocks_server socks;
    handler_rig rig(service.port(), tls_settings(authority, tunnel));
    EXPECT_EQ(rig.register_and_log_in("anna"), "getstring failed 2");
    rig.proxy.apply(proxy_at(SOCKS5_PROXY, socks), 0);
    EXPECT_EQ(rig.register_and_log_in("bert"), "getstring failed 2");
}

TEST(handlers_with_service, report_and_count_what_the_server_refuses) {
    const storage_service service("--switch 'login error 10203 x1'");
    handler_rig rig(service.port());
    EXPECT_EQ(rig.register_and_log_in("anna"), "login failed 6 10203");
    EXPECT_EQ(rig.register_and_log_in("anna"), "register failed 151");
    EXPECT_EQ(rig.outcome_of([&] { rig.getstring->send("nobody", rig.digest); }), "getstring failed 6 10211");
    EXPECT_EQ(rig.outcome_of([&] { rig.getstring->send("anna", "a wrong password"); }), "getstring failed 1");
    ASSERT_EQ(rig.register_and_log_in("bert"), "login ok");
    EXPECT_EQ(rig.outcome_of([&] { rig.ping->send("stale", 0); }), "ping refused 10301");
    EXPECT_EQ(rig.outcome_of([&] { rig.update->send("stale", 0); }), "update refused 10301");
    EXPECT_EQ(rig.outcome_of([&] { rig.authcode->send("stale"); }), "authcode failed 143 10301");
    rig.run([&] { rig.authcode->send(rig.outcomes.session.session_id); });
    EXPECT_GT(rig.outcomes.next().size(), std::string_view("authcode ").size());
    EXPECT_THAT(event_counters, ElementsAre(Pair("32301", 2), Pair("323_10211", 1), Pair("32401", 1),
                                            Pair("324_10203", 1), Pair("325_10301", 1), Pair("326_10301", 1),
                                            Pair("32801", 1), Pair("328_10301", 1)));
}

TEST(handlers_with_service, go_on_with_queued_commits_after_a_failure) {
    const storage_service service("--switch 'commit drop x1' --switch 'commit error 10301 x1'");
    handler_rig rig(service.port());
    ASSERT_EQ(rig.register_and_log_in("anna"), "login ok");
    rig.run([&] {
        for (const char* name : {"a", "b", "c", "d"}) rig.commit_folder(name);
        EXPECT_TRUE(rig.commit->is_pending("a"));
        EXPECT_FALSE(rig.commit->is_pending("b"));
    });
    for (const char* expected :
         {"commit a failed", "commit b refused 10301", "commit c", "commit d refused 10501"})
        EXPECT_EQ(rig.outcomes.next(), expected); // c has brought a newer root version
    EXPECT_EQ(rig.outcome_of([&] { rig.update->send(rig.outcomes.session.session_id, 0); }), "update of 1");
}

TEST(handlers_with_service, ask_why_a_download_fails) {
    const storage_service service("--switch 'download cut 2 x1' --switch 'download error 10803'");
    handler_rig rig(service.port());
    const auto ask = [&] { rig.download_error->request({"/f?gcid=00&fn=a&userid=1&sessionid=00", "/a"}); };
    EXPECT_EQ(rig.outcome_of(ask), "/a 10001 0");
    EXPECT_EQ(rig.outcome_of(ask), "/a 10000 10803");
}

} // namespace
} // namespace halvesta
