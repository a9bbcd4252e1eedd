// TLS as plug-ins use it: a device in a chain of devices.
#include "framework/tls/device_download.h"
#include "framework/tls/tls_client.h"
#include "peers/nginx_server.h"
#include "peers/proxy_servers.h"
#include "peers/scripted_tls_peer.h"
#include "peers/test_authority.h"
#include "plugin_support/com/module_frame.h"

namespace framework {
namespace {

using plugin_support::asyn_io_operation;
using plugin_support::asyn_socket_device;
using plugin_support::asyn_socket_device_imp;
using plugin_support::asyn_ssl_socket_device;

// One operation, for requests that the test waits for.
class waiting_handler final : public plugin_support::asyn_io_handler {
public:
    // Takes one completion per call, so each request needs its own wait().
    outcome wait() {
        ended_.acquire();
        return outcome_of(operation.get());
    }

    // Reused for one request after another, so the next may start only when wait() has returned.
    asyn_io_operation& operation = *create_operation(100);

private:
    void on_io_complete(asyn_io_operation*) override { ended_.release(); }

    std::binary_semaphore ended_{0};
};

class tls_devices : public testing::Test {
protected:
    // The plug-in devices find their frame through this global. It is cleared before the member
    // frame is destroyed, and each test destroys its devices before that.
    tls_devices() { plugin_support::module_frame = started.frame.get(); }
    ~tls_devices() override { plugin_support::module_frame = nullptr; }

    test_authority authority;
    started_frame started{setting_values{{"ssl/ca_file", authority.ca_file()}}};
};

TEST_F(tls_devices, download_under_a_limit_through_a_proxy_into_a_file) {
    const nginx_server server({authority.issue()});
    const microsocks_server proxy;
    const std::string content = numbered_text(3'000'000);
    server.files().write("large", content);
    const scratch_folder folder;
    std::optional<device_download> download;
    const asyn_ssl_socket_device* tls = nullptr;
    started.run([&] {
        com_ptr<ISpeedLimit> limit;
        started.frame->CreateSpeedLimit(limit.out());
        // A quarter second allows 1,000,000 of the 3,000,000 bytes, so the transfer has to pause
        // and resume.
        limit->SetLimit(4'000'000); // the first quarter second's budget is less than the file
        auto secured = std::make_unique<asyn_ssl_socket_device>(
            std::make_unique<plugin_support::asyn_socks_socket_device>(
                std::make_unique<asyn_socket_device_imp>(), "127.0.0.1", proxy.port(), proxy.user,
                proxy.password));
        // Taken before the move. The device keeps its address inside the chain, so the pointer
        // holds until the download is reset.
        tls = secured.get();
        download.emplace(
            std::make_unique<plugin_support::limit_asyn_socket_device>(std::move(secured), limit.get()),
            server.port(), "large", folder.path("copy"));
    });
    // HTTP/0.9 gives no length, so the end of the connection is the normal end of the file.
    EXPECT_EQ(download->wait(), layer_connection_ended);
    started.run([&] {
        // The alert tells a complete answer from one that was cut off. It has to be read before
        // the reset, which destroys the device.
        EXPECT_TRUE(tls->has_closing_alert());
        download.reset();
    });
    // Compared as a bool, so that a failure doesn't print megabytes of text.
    EXPECT_TRUE(content_on_disk(folder.native() / "copy") == content);
}

TEST_F(tls_devices, secure_a_tunnel_by_name_and_close_it_after_detach_inner) {
    const plain_listener proxy;
    std::optional<waiting_handler> handler;
    std::unique_ptr<asyn_socket_device> tunnel;
    started.run([&] {
        tunnel = std::make_unique<asyn_socket_device_imp>();
        tunnel->connect("127.0.0.1", proxy.port(), handler.emplace().operation);
    });
    scripted_tls_peer peer(proxy.accept(), authority.issue({"DNS:files.example"}),
                           scripted_tls_peer::tls_1_2);
    EXPECT_EQ(handler->wait().error, 0);

    std::optional<asyn_ssl_socket_device> tls;
    started.run([&] { tls.emplace(std::move(tunnel)).handshake(handler->operation, "files.example"); });
    // In a full TLS 1.2 handshake the server speaks last, so the client isn't done until these
    // bytes arrive.
    peer.socket.send(peer.handshake());
    EXPECT_EQ(handler->wait(), established);

    started.run([&] {
        // The test still holds the inner socket when the TLS device goes. The peer must see the
        // closing alert and then the end of the stream all the same, before the tunnel itself is
        // released below.
        tunnel = tls->detach_inner();
        tls.reset();
    });
    EXPECT_EQ(peer.receive(1), "");
    EXPECT_TRUE(peer.has_closing_alert());
    EXPECT_EQ(peer.socket.receive(1), "");
    // Devices and handlers are made and destroyed on the frame thread.
    started.run([&] {
        tunnel = nullptr;
        handler.reset();
    });
}

// Plug-ins are unloaded there, with their requests still under way.
TEST_F(tls_devices, may_be_destroyed_when_the_loop_has_ended) {
    const plain_listener silent;
    std::optional<device_download> download;
    started.run([&] {
        download.emplace(std::make_unique<asyn_ssl_socket_device>(std::make_unique<asyn_socket_device_imp>()),
                         silent.port(), "nothing");
    });
    const plain_socket peer = silent.accept();
    // Blocks until the first byte is there, so the stop below surely meets a request under way.
    EXPECT_EQ(peer.receive(1), "\x16"); // the handshake has begun
    // Resetting inside the action destroys the chain after the loop has ended but before the frame
    // is shut down.
    started.stop([&] { download.reset(); });
}

} // namespace
} // namespace framework
