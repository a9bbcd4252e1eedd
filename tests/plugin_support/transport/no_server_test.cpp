#include "plugin_support/transport/no_server.h"

#include "framework/loaded_frame.h"
#include "framework/plain_peer.h"
#include "platform/error.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/transport/request_transport.h"

#include <future>

namespace plugin_support {
namespace {

class client final : public request_transport {
public:
    using request_transport::start_request;

    std::promise<request_failure> failed;

private:
    std::string make_head() override { return "head"; }
    void on_reply(std::string) override { ADD_FAILURE(); }
    void on_failure(const request_failure& failure) override { failed.set_value(failure); }
};

// The proxies' port receives no connection before the test's own.
TEST(no_server, refuses_every_request_from_the_message_loop) {
    const framework::plain_listener proxy;
    framework::loaded_frame started;
    module_frame = started.frame.get();
    const proxy_info none, http{HTTP_PROXY, "127.0.0.1", proxy.port()},
        socks{SOCKS5_PROXY, "127.0.0.1", proxy.port()};
    for (const char* host : {"stat.norvek.example", "config.norvek.example", "Update.Norvek.Example"})
        for (const proxy_info& way : {none, http, socks}) {
            std::unique_ptr<client> tested;
            std::future<request_failure> failure;
            started.run([&] {
                tested = std::make_unique<client>();
                failure = tested->failed.get_future();
                tested->start_request({{host, proxy.port()}, way}, "body", reply_reader::for_http());
                EXPECT_TRUE(tested->is_busy());
            });
            const request_failure reported = failure.get();
            EXPECT_EQ(reported.code, request_error::connect_failed);
            EXPECT_EQ(reported.detail, platform::socket_connection_refused);
            started.run([&] { tested = nullptr; });
        }
    const framework::plain_socket first = framework::connect_to_loopback(proxy.port());
    first.send("first");
    EXPECT_EQ(proxy.accept().receive(5), "first");
    started.stop([] { module_frame = nullptr; });
}

TEST(no_server, leaves_all_other_hosts_alone) {
    for (const char* host : {"", "norvek.example", "sync.norvek.example", "stat.norvek.example.com"})
        EXPECT_FALSE(is_no_server(host)) << host;
}

} // namespace
} // namespace plugin_support
