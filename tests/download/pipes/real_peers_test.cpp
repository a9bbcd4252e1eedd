// Pipes against nginx, directly and through real proxies.
#include "download/pipes/pipe_rig.h"
#include "peers/nginx_server.h"
#include "peers/proxy_servers.h"

namespace ferrant {
namespace {

using namespace plugin_support;
using testing::EndsWith;

const std::string file = sample_bytes(3'000'000);

class pipes_with_nginx : public pipe_test {
protected:
    pipes_with_nginx() {
        for (const nginx_server* server : {&plain_, &tls_}) {
            server->files().write("file.bin", file);
            server->files().write("empty.bin", "");
        }
    }

    std::vector<std::string> urls(const std::string& path = "file.bin") const {
        return {plain_.url(path), tls_.url(path)};
    }
    void set_proxy(proxy_types type, const proxy_server& proxy, const char* password) {
        for (const int protocol : {protocol_http, protocol_https})
            settings_.set(protocol, {type, "127.0.0.1", proxy.port(), proxy_server::user, password});
    }
    void expect_file(const std::string& path, const std::string& last_word) {
        for (const std::string& url : urls(path)) {
            EXPECT_THAT(fetch(url, {{0, 1000}, {1001, range::open}}), EndsWith(last_word)) << url;
            run([&] {
                if (resource_->supports_ranges()) output_->bytes.at(1000) = file[1000];
                EXPECT_TRUE(output_->bytes == file) << url;
            });
        }
    }

    // A filter of the body takes away its length.
    const std::string directives_ =
        "rewrite ^/(whole|chunked|lengthless)$ /$1/file.bin;"
        "location /whole/ { rewrite .* /file.bin break; max_ranges 0; }"
        "sub_filter_types *;"
        "location /chunked/ { rewrite .* /file.bin break; sub_filter absent1 x; }"
        "location /lengthless/ { rewrite .* /file.bin break; sub_filter absent1 x;"
        "  chunked_transfer_encoding off; }";
    const nginx_server plain_{{.directives = directives_}};
    const nginx_server tls_{
        {.certificate = authority_.issue({.names = "IP:127.0.0.1"}), .directives = directives_}};
};

TEST_F(pipes_with_nginx, fetch_every_kind_of_body) {
    expect_file("file.bin", "done");
    expect_file("whole", "done");
    expect_file("chunked", "end-of-stream");
    expect_file("lengthless", "end-of-stream");
    for (const std::string& url : urls("empty.bin"))
        EXPECT_THAT(fetch(url), EndsWith("size=0 empty end-of-stream"));
}

TEST_F(pipes_with_nginx, go_through_an_http_proxy) {
    const squid_server squid(squid_server::forwards::to_loopback);
    set_proxy(HTTP_PROXY, squid, proxy_server::password);
    expect_file("file.bin", "done");
    expect_file("lengthless", "end-of-stream");

    // The certificate is good for the proxy's address, but not for the URL's host.
    EXPECT_EQ(fetch("https://localhost:" + std::to_string(tls_.port()) + "/file.bin"), "connecting given-up");
    const framework::reserved_port dead;
    EXPECT_EQ(fetch("https://127.0.0.1:" + std::to_string(dead.port())), "connecting failed");

    set_proxy(HTTP_PROXY, squid, "wrong");
    for (const std::string& url : urls()) EXPECT_THAT(fetch(url), EndsWith("given-up")) << url;
}

TEST_F(pipes_with_nginx, go_through_a_socks_proxy) {
    const microsocks_server socks;
    set_proxy(SOCKS5_PROXY, socks, proxy_server::password);
    expect_file("file.bin", "done");
    expect_file("lengthless", "end-of-stream");

    set_proxy(SOCKS5_PROXY, socks, "wrong");
    for (const std::string& url : urls()) EXPECT_EQ(fetch(url), "connecting failed") << url;

    settings_.set(protocol_https, {}); // each protocol has its own
    EXPECT_THAT(fetch(urls().back()), EndsWith("done"));
}

} // namespace
} // namespace ferrant
