// The SOCKS5 devices as plug-ins use them, and the proxy test, against real proxies.
#include "framework/proxy/scripted_proxy.h"
#include "peers/proxy_servers.h"
#include "platform/threads/wait.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/framework_client/server_socket.h"
#include "plugin_support/framework_client/socket_device.h"
#include "plugin_support/url/proxy_info.h"

namespace framework {
namespace {

using namespace plugin_support;

// inet_addr returns network byte order, so SetPeerAddress and GetPeerAddress are expected to use
// that order as well.
const std::uint32_t loopback = inet_addr("127.0.0.1");

// Runs one request of a plug-in's device at a time.
class plugin_requests : public asyn_io_handler {
public:
    // The operation is created and deleted on the frame thread, like the calls that use it. One
    // operation serves all requests, which is why they have to run one after another.
    explicit plugin_requests(started_frame& started) : started_(started) {
        started_.run([&] { operation = create_operation(0); });
    }
    ~plugin_requests() override {
        started_.run([&] { delete_all_operations(); });
    }

    // Makes the call on the frame thread, and returns the error with which the request completes.
    std::int32_t run(const std::function<HRESULT()>& call) {
        // The call has to start a request that completes later. acquire has no time limit, so a
        // call that fails without a completion would leave the test waiting here.
        started_.run([&] { EXPECT_EQ(call(), S_OK); });
        completed_.acquire();
        return outcome_of(operation->get()).error;
    }

    asyn_io_operation* operation = nullptr;

private:
    // Wakes the test thread in run, which reads the outcome from the operation only after this
    // release.
    void on_io_complete(asyn_io_operation*) override { completed_.release(); }

    started_frame& started_;
    std::counting_semaphore<> completed_{0};
};

// Sets up a frame with one plug-in style client. Devices and listeners are made, used and
// destroyed on the frame thread, while the plain sockets at the other end belong to the test
// thread.
class real_proxies : public testing::Test {
protected:
    real_proxies() {
        // requests is optional so that it can be made here, after module_frame points to the
        // running frame, because its constructor creates an operation at once.
        module_frame = started.frame.get();
        requests.emplace(started);
    }
    ~real_proxies() override {
        // Left to the member destructors, these objects would be destroyed on the test thread.
        // Resetting them here keeps that on the frame thread, while requests and its operation
        // still exist.
        started.run([&] {
            device.reset();
            listener.reset();
        });
        module_frame = nullptr;
    }

    std::int32_t connect(const proxy_server& proxy, std::string_view host, std::uint16_t port,
                         std::string_view user = "", std::string_view password = "") {
        // The assignment happens inside the call, so a device left from an earlier connect is also
        // destroyed on the frame thread. A result of 0 means connected; a refusal by the proxy
        // gives layer_proxy_refused.
        return requests->run([&] {
            device = std::make_unique<asyn_socks_socket_device>(std::make_unique<asyn_socket_device_imp>(),
                                                                "127.0.0.1", proxy.port(), user, password);
            return device->connect(host, port, *requests->operation);
        });
    }

    // Needs a connected device. The four bytes of "ping" also serve as the buffer for the answer:
    // ReadComplete fills all four, so "pong" replaces them.
    void expect_data_to_pass_both_ways(const plain_socket& peer) {
        request transfer(started, "ping");
        IAsynTcpSocket* const socket = device->get_socket();
        EXPECT_EQ(transfer.run([&](auto* operation) { return socket->Write(operation); }), (outcome{0, 4}));
        EXPECT_EQ(peer.receive(4), "ping");
        peer.send("pong");
        EXPECT_EQ(transfer.run([&](auto* operation) { return socket->ReadComplete(operation); }).bytes, 4u);
        EXPECT_EQ(transfer.text(4), "pong");
    }

    std::uint32_t verify(proxy_record record) {
        const auto cancel = platform::create_event(platform::reset::manual);
        // The start value differs from both verdicts that the tests expect, so a call that leaves
        // the result untouched cannot pass for one. The cancel event stays unset throughout.
        std::uint32_t result = proxy_test_not_run;
        started.frame->VerifyProxy(&record, static_cast<std::intptr_t>(cancel.get()), &result);
        return result;
    }

    // Declared first and so destroyed last: the destructor of requests still runs a call on this
    // frame.
    started_frame started;
    std::optional<plugin_requests> requests;
    std::unique_ptr<asyn_socket_device> device;
    std::unique_ptr<simple_asyn_server_socket> listener;
};

// Here the proxy does the listening. The device asks it for a port, a plain peer connects to that
// port, and accept then yields a device whose data passes through the proxy.
TEST_F(real_proxies, dante_accepts_a_connection) {
    if (!dante_server::is_installed()) GTEST_SKIP() << "needs dante-server, which Debian 13 lacks";
    const dante_server dante;
    const auto listen = [&] {
        listener =
            std::make_unique<socks_asyn_server_socket>("127.0.0.1", dante.port(), "", "", "127.0.0.1", 0);
        return listener->listen(0, *requests->operation);
    };
    ASSERT_EQ(requests->run(listen), 0) << dante.log();
    std::string host;
    std::uint16_t port = 0;
    // The proxy announces its port only in its answer to listen, so the peer learns it from the
    // listener and connects before accept is called.
    started.run([&] { listener->get_local_address(host, port); });
    ASSERT_EQ(host, "127.0.0.1");

    const plain_socket peer = connect_to_loopback(port);
    ASSERT_EQ(requests->run([&] { return listener->accept(*requests->operation); }), 0) << dante.log();
    // The fixture's device takes over the accepted socket, so the data check can use it and the
    // destructor releases it on the frame thread.
    started.run([&] { device = requests->operation->take_accepted_socket(); });
    expect_data_to_pass_both_ways(peer);
}

// Sends one datagram through the proxy to a plain UDP socket of the same frame and back: socket,
// proxy, echo, proxy, socket.
TEST_F(real_proxies, dante_relays_datagrams) {
    if (!dante_server::is_installed()) GTEST_SKIP() << "needs dante-server, which Debian 13 lacks";
    const dante_server dante;
    com_ptr<IAsynUdpSocket> echo;
    std::uint16_t echo_port = 0;
    started.run([&] {
        started.frame->CreateUdpSocket(echo.out());
        // Port 0 lets the system choose, and the chosen port is read back because the datagram has
        // to be addressed to it.
        echo->Bind(0);
        echo->GetLocalAddress(nullptr, &echo_port);
    });
    const auto socket = make_socks_udp_socket(started, proxy_at(dante.port()));
    // The reading buffer has 1500 bytes though 4 arrive, because the SOCKS socket rejects a read
    // into a smaller one with E_INVALIDARG. The plain echo socket gets by with 4.
    request sent(started, "ping"), echoed(started, 4), received(started, 1500);
    ASSERT_EQ(sent.run([&](auto* operation) { return socket->BindAsync(0, 0, operation); }).error, 0)
        << dante.log();

    // Only this operation is given a target. The echo's Write goes back to the address that its
    // Read left in the same operation, which is the proxy's.
    sent->SetPeerAddress(loopback, echo_port);
    EXPECT_EQ(sent.run([&](auto* operation) { return socket->Write(operation); }), (outcome{0, 4}));
    EXPECT_EQ(echoed.run([&](auto* operation) { return echo->Read(operation); }), (outcome{0, 4}));
    EXPECT_EQ(echoed.run([&](auto* operation) { return echo->Write(operation); }), (outcome{0, 4}));
    EXPECT_EQ(received.run([&](auto* operation) { return socket->Read(operation); }), (outcome{0, 4}));
    EXPECT_EQ(received.text(4), "ping");
    std::uint32_t sender = 0;
    std::uint16_t sender_port = 0;
    // The reported sender has to be the echo socket itself and not the proxy that delivered the
    // datagram.
    received->GetPeerAddress(&sender, &sender_port);
    EXPECT_EQ(std::pair(sender, sender_port), std::pair(loopback, echo_port));
}

TEST_F(real_proxies, microsocks_connects_by_address_and_by_name) {
    const microsocks_server proxy;
    const plain_listener target;
    // The two spellings take different paths: a dotted address travels as four bytes, any other
    // text as a name that the proxy has to look up.
    for (const char* const host : {"127.0.0.1", "localhost"}) {
        ASSERT_EQ(connect(proxy, host, target.port(), proxy.user, proxy.password), 0) << proxy.log();
        expect_data_to_pass_both_ways(target.accept());
    }
    // The port is bound but has no listener, so the proxy's own connect fails. The temporary lives
    // until the whole expression ends, which keeps the port taken during the attempt.
    EXPECT_EQ(connect(proxy, "127.0.0.1", reserved_port().port(), proxy.user, proxy.password),
              layer_proxy_refused);
}

TEST_F(real_proxies, microsocks_wants_the_right_login) {
    const microsocks_server proxy;
    const plain_listener target;
    // A wrong password and a missing login end alike for the device. Without a user name the
    // client offers no login at all, so this proxy has no method to choose.
    EXPECT_EQ(connect(proxy, "127.0.0.1", target.port(), proxy.user, "wrong"), layer_proxy_refused);
    EXPECT_EQ(connect(proxy, "127.0.0.1", target.port()), layer_proxy_refused);

    EXPECT_EQ(verify(local_proxy(SOCKS5_PROXY, proxy.port(), proxy.user, proxy.password)), proxy_works);
    EXPECT_EQ(verify(local_proxy(SOCKS5_PROXY, proxy.port(), proxy.user, "wrong")), proxy_refused);
}

TEST_F(real_proxies, squid_wants_the_right_login) {
    const squid_server squid;
    // Without a login, VerifyProxy reports the same verdict as with a wrong password; only the
    // right pair gives proxy_works.
    EXPECT_EQ(verify(local_proxy(HTTP_PROXY, squid.port())), proxy_refused) << squid.log();
    EXPECT_EQ(verify(local_proxy(HTTP_PROXY, squid.port(), squid.user, "wrong")), proxy_refused);
    EXPECT_EQ(verify(local_proxy(HTTP_PROXY, squid.port(), squid.user, squid.password)), proxy_works);
}

} // namespace
} // namespace framework
