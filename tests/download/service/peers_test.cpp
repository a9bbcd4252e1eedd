// Downloads from real servers and through real proxies.
#include "download/service/download_fixture.h"
#include "peers/proxy_servers.h"
#include "peers/test_authority.h"
#include "peers/vsftpd_server.h"
#include "plugin_support/host_access/setting.h"
#include "support/fast_clock.h"
#include "support/storage_service.h"

namespace ferrant {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::string without_line_end(const std::string& line) {
    return line.substr(0, line.find('\n'));
}

// Downloads the order into a new folder, and compares bytes and ids with those of the original file.
void expect_download(download_client& client, download_order order, const std::filesystem::path& original) {
    SCOPED_TRACE(order.url);
    const scratch_folder folder;
    order.folder = folder.path("");
    order.name = "file.bin";
    const com_ptr<IP2spTask6> task = client.open(order);
    ASSERT_EQ(client.run(task), EXIT_COMPLETED) << "code " << result_code_of(*task);
    EXPECT_EQ(path_of(*task), folder.path("file.bin"));
    EXPECT_THAT(names_on_disk(folder.native()), ElementsAre("file.bin"));
    EXPECT_TRUE(content_on_disk(folder.native() / "file.bin") == content_on_disk(original));
    running_program python("/usr/bin/python3 " CONTENT_IDS_SCRIPT " " + original.string());
    EXPECT_EQ(cid_of(*task), without_line_end(python.find_line("")));
    EXPECT_EQ(gcid_of(*task), without_line_end(python.find_line("")));
}

// Runs them at once, because each waits for the timer that notices its failure.
void expect_failures(download_client& client, std::vector<download_order> orders) {
    const scratch_folder folder;
    std::vector<com_ptr<IP2spTask6>> tasks;
    for (download_order& order : orders) {
        order.folder = folder.path("");
        order.name = std::to_string(tasks.size());
        ASSERT_EQ(tasks.emplace_back(client.open(order))->Start(), S_OK);
    }
    for (std::size_t n = 0; n < tasks.size(); ++n)
        EXPECT_EQ(client.wait_for_end(tasks[n].get()), EXIT_FAILED) << "order " << n << ": " << orders[n].url;
    EXPECT_THAT(names_on_disk(folder.native()), IsEmpty());
}

TEST(from_the_storage_service, a_file_of_several_chunks_arrives) {
    const storage_service service;
    const scratch_folder originals;
    originals.write("sample", sample_file(9'000'001));
    const std::filesystem::path original = originals.native() / "sample";
    const std::string url = service.store_files(original.string());
    download_client client;
    for (const bool as_sync_engine : {true, false})
        expect_download(client, {.url = url, .as_sync_engine = as_sync_engine}, original);
    EXPECT_EQ(service.protocol_errors(), "");
    expect_failures(client, {download_order{url + "00"}}); // another session
}

struct variant {
    const char* name;
    bool is_secure;
    bool as_sync_engine;
};

void PrintTo(const variant& shown, std::ostream* out) {
    *out << shown.name;
}

class from_nginx : public testing::TestWithParam<variant> {
protected:
    from_nginx() { plugin_support::module_setting.set_string("ssl", "ca_file", authority.ca_file()); }

    nginx_options options(const std::string& directives = {}, const std::string& address = "127.0.0.1") {
        return {.certificate = GetParam().is_secure ? authority.issue({"IP:" + address}) : "",
                .directives = directives,
                .http_directives = "limit_conn_zone $server_port zone=all:1m;",
                .address = address};
    }
    download_order order(const std::string& url, const plugin_support::proxy_info& proxy = {}) const {
        return {.url = url, .as_sync_engine = GetParam().as_sync_engine, .proxy = proxy};
    }
    // Puts a file of this size, at most 8 MB, on the server, and returns its place.
    static std::filesystem::path put(const nginx_server& server, const std::string& name,
                                     std::uint64_t size) {
        static const std::string bytes = sample_file(8'000'000);
        server.files().write(name, std::string_view(bytes).substr(0, size));
        return server.files().native() / name;
    }
    void expect_sizes(const nginx_server& server, std::initializer_list<std::uint64_t> sizes) {
        for (const std::uint64_t size : sizes) {
            const std::string name = std::to_string(size) + ".bin";
            expect_download(client, order(server.url(name)), put(server, name, size));
        }
    }

    test_authority authority;
    download_client client;
};

TEST_P(from_nginx, files_arrive_in_ranges) {
    expect_sizes(nginx_server(options()), {0, 1, 76'800, 6'000'001});
}

TEST_P(from_nginx, files_arrive_without_ranges) {
    expect_sizes(nginx_server(options("max_ranges 0;")), {0, 1, 3'000'001});
}

// A filter takes the length away.
TEST_P(from_nginx, files_arrive_in_chunks) {
    expect_sizes(nginx_server(options("ssi on; ssi_types *;")), {0, 1, 3'000'001});
}

TEST_P(from_nginx, files_arrive_that_end_with_their_connection) {
    expect_sizes(nginx_server(options("ssi on; ssi_types *; chunked_transfer_encoding off;")),
                 {0, 3'000'001});
}

// The rate keeps the first connection busy while the others are refused.
TEST_P(from_nginx, a_file_arrives_over_the_connections_that_are_allowed) {
    const nginx_server server(options("limit_conn all 2; limit_rate 16m;"));
    expect_sizes(server, {8'000'000});
}

TEST_P(from_nginx, a_redirect_leads_to_another_host) {
    const nginx_server target(options("", "127.0.0.2"));
    const nginx_server first(options("absolute_redirect off; location /near { return 301 /far; }"
                                     "location /far { return 302 " +
                                     target.url("file.bin") + "; }"));
    expect_download(client, order(first.url("near")), put(target, "file.bin", 3'000'000));
}

TEST_P(from_nginx, a_missing_file_and_a_circle_of_redirects_fail) {
    const nginx_server server(options("absolute_redirect off; location /round { return 307 /round; }"));
    expect_failures(client, {order(server.url("missing")), order(server.url("round"))});
}

// A task's settings make no difference to a proxy, and squid is slow to start.
class from_nginx_by_proxy : public from_nginx {};

TEST_P(from_nginx_by_proxy, proxies_serve_the_right_login) {
    const nginx_server server(options());
    const std::filesystem::path original = put(server, "file.bin", 3'000'000);
    const squid_server squid(squid_server::forwards::to_loopback);
    const microsocks_server socks;
    for (const auto& [type, port] : {std::pair(plugin_support::HTTP_PROXY, squid.port()),
                                     {plugin_support::SOCKS5_PROXY, socks.port()}}) {
        const plugin_support::proxy_info proxy{type, "127.0.0.1", port, proxy_server::user,
                                               proxy_server::password};
        expect_download(client, order(server.url("file.bin"), proxy), original);
    }
}

INSTANTIATE_TEST_SUITE_P(all, from_nginx,
                         testing::Values(variant{"http_as_sync_engine", false, true},
                                         variant{"https_as_sync_engine", true, true},
                                         variant{"http_by_default", false, false},
                                         variant{"https_by_default", true, false}),
                         testing::PrintToStringParamName());

INSTANTIATE_TEST_SUITE_P(all, from_nginx_by_proxy,
                         testing::Values(variant{"http", false, true}, variant{"https", true, true}),
                         testing::PrintToStringParamName());

// The clock is fast because a refused login may be retried.
TEST(through_a_proxy, a_wrong_login_fails_and_nothing_bypasses_it) {
    test_authority authority;
    const nginx_server plain, secure({authority.issue()});
    const squid_server squid(squid_server::forwards::to_loopback);
    const microsocks_server socks;
    const fast_clock clock(100);
    download_client client;
    plugin_support::module_setting.set_string("ssl", "ca_file", authority.ca_file());
    std::vector<download_order> orders;
    for (const nginx_server* const server : {&plain, &secure}) {
        server->files().write("file", "secret");
        for (const auto& [type, port] : {std::pair(plugin_support::HTTP_PROXY, squid.port()),
                                         {plugin_support::SOCKS5_PROXY, socks.port()}})
            orders.push_back({.url = server->url("file"),
                              .proxy = {type, "127.0.0.1", port, proxy_server::user, "wrong"}});
    }
    expect_failures(client, orders);
    EXPECT_EQ(plain.access_log() + secure.access_log(), "");
}

class from_vsftpd : public testing::TestWithParam<variant> {
protected:
    from_vsftpd() { plugin_support::module_setting.set_string("ssl", "ca_file", authority.ca_file()); }

    vsftpd_options options(const std::string& settings = {}) {
        return {.certificate = GetParam().is_secure ? authority.issue() : "", .settings = settings};
    }
    download_order order(const std::string& url) const {
        return {.url = url, .as_sync_engine = GetParam().as_sync_engine};
    }
    static std::filesystem::path put(const vsftpd_server& server, std::uint64_t size) {
        server.files().write("file.bin", sample_file(size));
        return server.files().native() / "file.bin";
    }

    test_authority authority;
    download_client client;
};

TEST_P(from_vsftpd, files_of_every_size_arrive) {
    const vsftpd_server server(options());
    for (const std::uint64_t size : {0, 1, 6'000'001})
        expect_download(client, order(server.url("file.bin")), put(server, size));
}

// The rate keeps the first connection busy while the others begin.
TEST_P(from_vsftpd, a_file_arrives_over_several_connections) {
    const vsftpd_server server(options("anon_max_rate=4000000"));
    expect_download(client, order(server.url("file.bin")), put(server, 8'000'000));
    const std::string log = server.log();
    std::size_t logins = 0;
    for (std::size_t at = 0; (at = log.find("OK LOGIN", at)) != log.npos; ++at) ++logins;
    EXPECT_EQ(logins > 1, !GetParam().as_sync_engine);
}

TEST_P(from_vsftpd, a_stopped_download_continues_where_it_was) {
    const vsftpd_server server(options());
    const std::filesystem::path original = put(server, 6'000'000);
    const scratch_folder folder;
    download_order wanted = order(server.url("file.bin"));
    wanted.folder = folder.path("");
    {
        const com_ptr<IP2spTask6> task = client.open(wanted);
        const com_ptr<ISpeedLimit> limit = limit_speed(*task, 2'000'000);
        ASSERT_EQ(task->Start(), S_OK);
        wait_until([&] { return info_of(*task).received_bytes > 1'000'000; });
        EXPECT_EQ(task->Stop(), S_OK);
        EXPECT_EQ(client.wait_for_end(task.get()), EXIT_STOPPED);
    }
    const std::size_t old_log = server.log().size();
    EXPECT_EQ(client.run(client.open(wanted)), EXIT_COMPLETED);
    EXPECT_TRUE(content_on_disk(folder.native() / "file") == content_on_disk(original));
    EXPECT_THAT(server.log().substr(old_log), testing::Not(testing::HasSubstr("REST 0")));
}

TEST_P(from_vsftpd, a_missing_file_and_a_wrong_login_or_certificate_fail) {
    vsftpd_options locked = options();
    locked.password = "sesame";
    const vsftpd_server server(locked);
    server.files().write("file", "secret");
    std::vector<download_order> orders{order(server.url("missing", "ftp:sesame@")),
                                       order(server.url("file", "ftp:wrong@"))};
    const vsftpd_server impostor({.certificate = authority.issue({.names = "DNS:example.com"})});
    impostor.files().write("file", "secret");
    orders.push_back(order(impostor.url("file")));
    expect_failures(client, orders);
}

INSTANTIATE_TEST_SUITE_P(all, from_vsftpd,
                         testing::Values(variant{"ftp_as_sync_engine", false, true},
                                         variant{"ftps_as_sync_engine", true, true},
                                         variant{"ftp_by_default", false, false},
                                         variant{"ftps_by_default", true, false}),
                         testing::PrintToStringParamName());

TEST(through_a_proxy, ftp_goes_as_a_file_and_ftps_in_tunnels) {
    test_authority authority;
    const vsftpd_server plain, secure({.certificate = authority.issue()});
    const squid_server squid(squid_server::forwards::to_loopback);
    const microsocks_server socks;
    download_client client;
    plugin_support::module_setting.set_string("ssl", "ca_file", authority.ca_file());
    for (const vsftpd_server* const server : {&plain, &secure}) {
        server->files().write("file.bin", sample_file(3'000'000));
        for (const auto& [type, port] : {std::pair(plugin_support::HTTP_PROXY, squid.port()),
                                         {plugin_support::SOCKS5_PROXY, socks.port()}})
            expect_download(client,
                            {.url = server->url("file.bin"),
                             .proxy = {type, "127.0.0.1", port, proxy_server::user, proxy_server::password}},
                            server->files().native() / "file.bin");
    }
}

TEST(over_https, a_certificate_of_an_unknown_authority_fails) {
    test_authority authority;
    const nginx_server server({authority.issue()});
    server.files().write("file", "secret");
    download_client client;
    expect_failures(client, {download_order{server.url("file")}});
}

} // namespace
} // namespace ferrant
