// FTP pipes against vsftpd, directly and through real proxies.
#include "download/pipes/pipe_rig.h"
#include "peers/proxy_servers.h"
#include "peers/vsftpd_server.h"

namespace ferrant {
namespace {

using namespace plugin_support;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

const std::string file = sample_bytes(3'000'000);
const std::string opening = "connecting connected ask request ";

class pipes_with_vsftpd : public pipe_test {
protected:
    pipes_with_vsftpd() {
        for (const vsftpd_server* const server : {&plain_, &tls_}) {
            server->files().write("a folder/file.tar.gz", file);
            server->files().write("empty.bin");
        }
    }

    std::vector<std::string> urls(const std::string& path) const {
        return {plain_.url(path), tls_.url(path)};
    }
    void set_proxy(proxy_types type, const proxy_server& proxy) {
        for (const int protocol : {protocol_ftp, protocol_ftps})
            settings_.set(protocol,
                          {type, "127.0.0.1", proxy.port(), proxy_server::user, proxy_server::password});
    }
    // Fetches the file in three parts, the middle one last, on one connection.
    void expect_parts(const std::string& url) {
        EXPECT_EQ(fetch(url, {{0, 1000}, {2'000'000, range::open}}),
                  opening + "size=3000000 first-data size=3000000 done")
            << url;
        run([&] { assign(*pipe_, {{1000, 1'999'000}}); });
        EXPECT_EQ(wait_for_end(), "ask size=3000000 done") << url;
        run([&] { EXPECT_TRUE(output_->bytes == file) << url; });
    }

    const vsftpd_server plain_;
    const vsftpd_server tls_{{.certificate = authority_.issue({.names = "IP:127.0.0.1"})}};
};

TEST_F(pipes_with_vsftpd, fetch_parts_of_a_file_and_an_empty_one) {
    for (const std::string& url : urls("a%20folder/file.tar.gz")) expect_parts(url);
    for (const std::string& url : urls("empty.bin"))
        EXPECT_EQ(fetch(url), opening + "size=0 empty end-of-stream") << url;
}

// vsftpd refuses every other data connection.
TEST_F(pipes_with_vsftpd, resume_the_session_of_the_control_connection) {
    const vsftpd_server old(
        {.certificate = authority_.issue(), .max_tls = "TLSv1.2", .settings = "ssl_ciphers=HIGH"});
    old.files().write("file.bin", file);
    expect_parts(old.url("file.bin"));
    EXPECT_THAT(old.log(), HasSubstr("TLSv1.2"));
}

TEST_F(pipes_with_vsftpd, tell_a_missing_file_a_wrong_login_and_a_wrong_certificate) {
    for (const std::string& url : urls("missing.bin")) EXPECT_EQ(fetch(url), opening + "given-up") << url;

    const vsftpd_server locked({.password = "sesame"});
    locked.files().write("file.bin", "secret");
    EXPECT_THAT(fetch(locked.url("file.bin", "ftp:sesame@")), EndsWith("done"));
    for (const char* const login : {"", "ftp:wrong@", "alice:sesame@"})
        EXPECT_EQ(fetch(locked.url("file.bin", login)), "connecting given-up") << login;

    const vsftpd_server impostor({.certificate = authority_.issue({.names = "DNS:example.com"})});
    EXPECT_EQ(fetch(impostor.url("file.bin")), "connecting given-up");
    EXPECT_THAT(impostor.log(), Not(HasSubstr("USER")));
}

TEST_F(pipes_with_vsftpd, go_through_a_socks_proxy) {
    const microsocks_server socks;
    set_proxy(SOCKS5_PROXY, socks);
    for (const std::string& url : urls("a%20folder/file.tar.gz")) expect_parts(url);
}

// The proxy fetches a plain file by itself, with the login of the URL. It tunnels both connections of FTPS.
TEST_F(pipes_with_vsftpd, go_through_an_http_proxy) {
    const squid_server squid(squid_server::forwards::to_loopback);
    set_proxy(HTTP_PROXY, squid);
    expect_parts(tls_.url("a%20folder/file.tar.gz"));

    const vsftpd_server locked({.password = "sesame"});
    locked.files().write("file.tar.gz", file);
    EXPECT_EQ(fetch(locked.url("file.tar.gz", "ftp:sesame@"), {{1000, range::open}}),
              opening + "size=3000000 first-data done");
    run([&] { EXPECT_TRUE(output_->bytes == file); });
    EXPECT_EQ(fetch(locked.url("file.tar.gz")), opening + "given-up");
    EXPECT_EQ(fetch(plain_.url("empty.bin")), opening + "size=0 empty end-of-stream");
}

} // namespace
} // namespace ferrant
