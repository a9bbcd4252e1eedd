// Which servers the TLS socket accepts, and how a handshake ends.
#include "framework/own_names.h"
#include "framework/tls/tls_client.h"
#include "peers/nginx_server.h"
#include "peers/openssl_server.h"
#include "peers/scripted_tls_peer.h"
#include "peers/test_authority.h"
#include "platform/error.h"
#include "platform/files/path.h"
#include "support/fast_clock.h"

namespace framework {
namespace {

using namespace std::string_view_literals;

class tls_handshake : public testing::Test {
protected:
    // emplace() keeps an entry that is already there, so a test that passes its own ca_file would
    // win.
    setting_values trusting(setting_values more = {}) const {
        more.emplace("ssl/ca_file", authority.ca_file());
        return more;
    }

    // Lets the made-up host names lead to the servers on loopback while the fixture lives.
    const own_names names{"", "127.0.0.1 files.example other.example"};
    test_authority authority;
};

TEST_F(tls_handshake, checks_chain_dates_and_name_unless_told_not_to) {
    const struct {
        const char* what;
        certificate_terms terms;
        const char* host;
        outcome expected;
    } cases[] = {
        {"name", {"DNS:FILES.example"}, "files.example", established},
        {"address", {"IP:127.0.0.1"}, "127.0.0.1", established},
        {"wrong name", {"DNS:files.example,IP:127.0.0.1"}, "other.example", aborted},
        {"wrong address", {"IP:127.0.0.2,DNS:127.0.0.1"}, "127.0.0.1", aborted},
        {"expired", {.expired = true}, "127.0.0.1", aborted},
        {"self-signed", {.self_signed = true}, "127.0.0.1", aborted},
    };
    started_frame checking(trusting());
    // This frame has no ca_file either. It connects in all cases, which shows that an abort on the
    // other frame comes from its checks and not from the server.
    started_frame careless(setting_values{{"ssl/verify", "0"}});
    for (const auto& it : cases) {
        SCOPED_TRACE(it.what);
        const nginx_server server({authority.issue(it.terms)});
        EXPECT_EQ(tls_client(checking).connect(server.port(), it.host), it.expected);
        EXPECT_EQ(tls_client(careless).connect(server.port(), it.host), established);
    }
}

TEST_F(tls_handshake, trusts_an_own_authority_only_through_ca_file) {
    const nginx_server server({authority.issue()});
    const test_authority other;
    // Neither a missing file nor an unreadable switch may turn the checks off. The last case gives
    // the right file in the path form that from_native_path() returns.
    const std::pair<setting_values, outcome> cases[] = {
        {{}, aborted},
        {{{"ssl/verify", "true"}}, aborted}, // as a number, that would read as 0
        {{{"ssl/ca_file", "/no/such/file"}}, aborted},
        {{{"ssl/ca_file", other.ca_file()}}, aborted},
        {{{"ssl/ca_file", *platform::from_native_path(authority.ca_file())}}, established},
    };
    for (const auto& [settings, expected] : cases) {
        // Settings are handed over when a frame starts, so each case needs a frame of its own.
        started_frame started(settings);
        EXPECT_EQ(tls_client(started).connect(server.port()), expected) << testing::PrintToString(settings);
    }
}

TEST_F(tls_handshake, trusts_the_systems_store_beside_ca_file) {
    // The frame's ca_file names the fixture's authority, not this one, so only the system's store
    // can vouch for the server.
    test_authority of_system;
    const nginx_server server({of_system.issue()});
    // Set before the frame starts and removed after the inner block has destroyed it, so the
    // environment doesn't change while the frame's thread may read it, and later tests don't
    // inherit it.
    setenv("SSL_CERT_FILE", of_system.ca_file().c_str(), 1); // where OpenSSL looks for that store
    {
        started_frame started(trusting());
        EXPECT_EQ(tls_client(started).connect(server.port()), established);
    }
    unsetenv("SSL_CERT_FILE");
}

TEST_F(tls_handshake, over_a_connected_socket_checks_the_given_name_or_the_address) {
    const nginx_server by_name({authority.issue({"DNS:files.example,DNS:*.sync.example"})});
    const nginx_server by_address({authority.issue({"IP:127.0.0.1"})});
    // A final dot is ignored, and a wildcard stands for one label: it covers a.sync.example but
    // not a.b.sync.example. Without a name the connected address is checked. "127.0.0.1.example"
    // only begins like an address and has to be treated as a name.
    const std::tuple<const nginx_server&, std::string_view, outcome> cases[] = {
        {by_name, "files.example", established},
        {by_name, "files.example.", established},
        {by_name, "a.sync.example", established},
        {by_name, "a.b.sync.example", aborted},
        {by_name, "", aborted},
        {by_address, "", established},
        {by_address, "files.example", aborted},
        {by_address, "127.0.0.1.example", aborted},
    };
    started_frame started(trusting());
    for (const auto& [server, name, expected] : cases) {
        tls_client client(started);
        request shaking(started);
        ASSERT_EQ(client.start_handshake(shaking, server.port(), name), S_OK);
        EXPECT_EQ(shaking.wait(), expected) << name;
    }
    // The suffix sv keeps the embedded zero. Cut off there, the last name would read
    // "files.example", which the certificate does contain.
    for (const std::string_view name : {"."sv, ".example"sv, "files.example\0.org"sv}) {
        tls_client client(started);
        request shaking(started);
        ASSERT_EQ(client.start_handshake(shaking, by_name.port(), name), E_FAIL) << name;
        EXPECT_EQ(client.close(), S_OK);
        // Even a handshake that fails to start owes its request a completion; without one this
        // would hang.
        EXPECT_EQ(shaking.wait(), aborted);
    }
}

TEST_F(tls_handshake, sends_a_name_but_no_address) {
    // Covers both hosts, so that the certificate check passes in either round and only the sent
    // name differs.
    const std::string certificate = authority.issue({"DNS:files.example,IP:127.0.0.1"});
    const plain_listener listener;
    started_frame started(trusting());
    tls_client client(started);
    // The server name extension of TLS is meant for host names and doesn't permit literal
    // addresses, so the second round expects none.
    for (const auto& [host, sent] : {std::pair{"files.example", "files.example"}, {"127.0.0.1", ""}}) {
        request connecting(started);
        client.start_connect(connecting, listener.port(), host);
        scripted_tls_peer peer(listener.accept(), certificate);
        // The test's thread plays the server, so this has to run before the wait for the client's
        // end.
        peer.handshake();
        EXPECT_EQ(connecting.wait(), established);
        EXPECT_EQ(peer.server_name(), sent);
        EXPECT_EQ(client.close(), S_OK); // and it connects again
    }
}

TEST_F(tls_handshake, speaks_old_versions_only_when_allowed) {
    const std::string certificate = authority.issue();
    started_frame strict(trusting());
    started_frame lenient(trusting({{"ssl/min_version", "10"}}));
    for (const auto& [version, is_old] :
         {std::pair{"-tls1", true}, {"-tls1_1", true}, {"-tls1_2", false}, {"-tls1_3", false}}) {
        SCOPED_TRACE(version);
        // Security level 0 lets OpenSSL's server offer the old versions at all. The lenient client
        // proves that it does, so a failure of the strict one is the client's own refusal.
        const openssl_server server(certificate, std::string(version) + " -cipher DEFAULT@SECLEVEL=0");
        EXPECT_EQ(tls_client(lenient).connect(server.port()), established);
        EXPECT_EQ(tls_client(strict).connect(server.port()), is_old ? aborted : established);
    }
}

TEST_F(tls_handshake, has_no_client_certificate_to_give) {
    started_frame started(trusting());
    // With -verify the server asks for a certificate but goes on without one; with -Verify it
    // insists. TLS 1.2 is fixed because there the server's refusal comes before the client's
    // handshake is complete, whereas in TLS 1.3 the client may finish first.
    const openssl_server asking(authority.issue(), "-tls1_2 -verify 1");
    const openssl_server demanding(authority.issue(), "-tls1_2 -Verify 1");
    EXPECT_EQ(tls_client(started).connect(asking.port()), established);
    EXPECT_EQ(tls_client(started).connect(demanding.port()), aborted);
}

// A caller retries after a broken connection, but not after a server that it has refused.
TEST_F(tls_handshake, tells_a_broken_connection_from_a_server_without_tls) {
    started_frame started(trusting());
    // Here no TLS has begun, so the socket's own error has to come through unchanged.
    EXPECT_EQ(tls_client(started).connect(reserved_port().port()),
              (outcome{platform::socket_connection_refused, 0}));
    const plain_listener listener;
    // The second answer's record header announces 0x50 = 80 bytes, but only 13 follow, so it
    // counts as a broken connection like the empty one. Plain HTTP is no TLS record and counts as
    // a refusal.
    for (const auto& [answer, expected] : {std::pair{""sv, stream_ended},
                                           {"\x16\x03\x03\x00\x50half a record"sv, stream_ended},
                                           {"HTTP/1.1 400 Bad Request\r\n\r\n"sv, aborted}}) {
        tls_client client(started);
        request connecting(started);
        client.start_connect(connecting, listener.port());
        const plain_socket peer = listener.accept();
        // Only the sending side is shut down after this. Closing the socket with the client's
        // hello unread could reset the connection instead of ending it in order.
        peer.send(answer);
        ::shutdown(peer.get(), SHUT_WR);
        EXPECT_EQ(connecting.wait(), expected) << answer;
    }
}

TEST_F(tls_handshake, gives_up_on_a_silent_server) {
    // Made before the frame, so that the frame's time limits run on it from the start.
    const fast_clock clock(1000);
    started_frame started(trusting());
    const plain_listener silent;
    // Nobody accepts, but the listening socket still queues the connection, so it is the handshake
    // that times out. The caller sees the same outcome as for a broken connection and may retry.
    EXPECT_EQ(tls_client(started).connect(silent.port()), stream_ended);
}

} // namespace
} // namespace framework
