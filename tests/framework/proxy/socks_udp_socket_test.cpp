/*
 * Tests the frame's UDP socket that sends through a SOCKS5 proxy. The test plays both the proxy's
 * control connection and its relay, a plain UDP socket. BindAsync sends the client's port over the
 * control connection and completes once the reply has named the relay; from then on each datagram
 * passes the relay behind a header with the far address. Closing the socket must end a pending
 * request once and hang up the control connection.
 */
#include "framework/own_names.h"
#include "framework/proxy/scripted_proxy.h"
#include "platform/error.h"
#include "platform/net/socket.h"
#include "platform/threads/wait.h"

namespace framework {
namespace {

const std::uint32_t loopback = inet_addr("127.0.0.1");
const std::string far_header = "\0\0\0\1\xC0\0\2\1\0\x35"s; // 192.0.2.1, port 53

// A plain UDP socket on loopback.
class plain_datagrams {
public:
    plain_datagrams() { EXPECT_TRUE(platform::bind(socket_.get(), {loopback, 0})); }

    std::uint16_t port() const { return platform::local_endpoint(socket_.get())->port; }
    void send(std::string_view bytes, std::uint16_t port) const {
        EXPECT_TRUE(platform::send_datagram(socket_.get(), bytes.data(), bytes.size(), {loopback, port}));
    }
    std::string receive() const {
        char bytes[2048];
        platform::endpoint sender;
        // Polls without a time limit, so a datagram that fails to arrive leaves the test waiting
        // here.
        for (;; platform::sleep(1))
            if (const auto size = platform::receive_datagram(socket_.get(), bytes, sizeof bytes, sender))
                return {bytes, *size};
    }

private:
    const platform::unique_handle socket_ = platform::create_udp_socket();
};

class socks_udp_socket : public testing::Test {
protected:
    // Starts the bind, and plays the proxy up to this reply.
    void bind(const std::string& reply) {
        socket = make_socks_udp_socket(started, proxy_at(proxy.port()));
        EXPECT_EQ(binding.start([&](auto* operation) { return socket->BindAsync(loopback, 0, operation); }),
                  S_OK);
        // The script stops before the port, which the system chooses anew each time. Its two bytes
        // are read separately, and the reply is sent after that.
        control = proxy.serve({without_login, {"\5\3\0\1\x7F\0\0\1"s, ""}});
        const std::string port = control.receive(2);
        // The high byte comes first. The casts keep bytes above 127 from turning negative: 0xC3
        // 0x50 gives 195 * 256 + 80 = 50000.
        client_port = std::uint8_t(port.at(0)) << 8 | std::uint8_t(port.at(1));
        control.send(reply);
    }
    // The address starts with its type byte, 1 for IPv4 or 3 for a name with its length. The
    // relay's real port is appended.
    std::int32_t bind_to_relay(const std::string& address = "\1\x7F\0\0\1"s) {
        bind("\5\0\0"s + address + port_bytes(relay.port()));
        return binding.wait().error;
    }
    HRESULT read(request& reading) {
        return reading.start([&](auto* operation) { return socket->Read(operation); });
    }
    HRESULT write(request& writing) {
        return writing.start([&](auto* operation) { return socket->Write(operation); });
    }
    HRESULT close() {
        return binding.start([&](auto*) { return socket->Close(); });
    }

    // Declared before the frame, so relay.test has its address before the frame starts and for as
    // long as it runs.
    const own_names names{"", "127.0.0.1 relay.test\n"};
    started_frame started;
    scripted_proxy proxy;
    plain_socket control;
    plain_datagrams relay;
    std::uint16_t client_port = 0;
    com_ptr<IAsynUdpSocket2> socket;
    request binding{started};
};

TEST_F(socks_udp_socket, sends_the_window_behind_a_header_to_a_relay_given_by_name) {
    ASSERT_EQ(bind_to_relay("\3\x0Arelay.test"), 0);
    platform::endpoint reported;
    started.run([&] { EXPECT_EQ(socket->GetLocalAddress(&reported.address, &reported.port), S_OK); });
    // The socket reports the relay's address as its own, since that is where others can reach it.
    EXPECT_EQ(reported, (platform::endpoint{loopback, relay.port()}));

    request writing(started, "--hello--");
    // The window starts at 2 and has 5 bytes, which leaves out the dashes. The result counts those
    // 5 bytes and not the 10 of the header.
    writing->SetOpBufferRange(2, 5);
    writing->SetPeerAddress(inet_addr("192.0.2.1"), 53);
    ASSERT_EQ(write(writing), S_OK);
    EXPECT_EQ(writing.wait(), (outcome{0, 5}));
    EXPECT_EQ(relay.receive(), far_header + "hello");
}

TEST_F(socks_udp_socket, drops_all_but_whole_ipv4_datagrams_of_the_relay) {
    ASSERT_EQ(bind_to_relay(), 0);
    request reading(started, 1502);
    reading->SetOpBufferRange(2, 1500);
    ASSERT_EQ(read(reading), S_OK);
    const plain_datagrams stranger;
    // The unwanted datagrams are sent first: two from a foreign port, then an empty one, a header
    // cut to 9 bytes, a fragment and one with a name as its address. The read must stay pending
    // through all of them and complete with "hello".
    stranger.send(far_header + "stranger", client_port);
    stranger.send(std::string(3000, 'x'), client_port);
    relay.send("", client_port);
    relay.send(far_header.substr(0, 9), client_port);
    relay.send("\0\0\1"s + far_header.substr(3) + "fragment", client_port);
    relay.send("\0\0\0\3\4name\0\x35name"s, client_port);
    relay.send(far_header + "hello", client_port);
    EXPECT_EQ(reading.wait(), (outcome{0, 5}));
    // The window starts at 2, so the payload lies behind two bytes that the read must leave alone.
    EXPECT_EQ(reading.text(7).substr(2), "hello");
    platform::endpoint sender;
    reading->GetPeerAddress(&sender.address, &sender.port);
    EXPECT_EQ(sender, (platform::endpoint{inet_addr("192.0.2.1"), 53}));

    // A payload longer than the window is cut to its 1500 bytes and still counts as a success.
    relay.send(far_header + std::string(2000, 'x'), client_port);
    ASSERT_EQ(read(reading), S_OK);
    EXPECT_EQ(reading.wait(), (outcome{0, 1500}));
}

TEST_F(socks_udp_socket, checks_sizes_and_aborts_a_read_when_it_is_closed) {
    ASSERT_EQ(bind_to_relay(), 0);
    // The sizes lie just beyond the limits: a read needs at least 1500 bytes, and a write may have
    // at most 1400.
    request too_small(started, 1499), too_large(started, 1401), reading(started, 1500), second(started, 1500);
    EXPECT_EQ(read(too_small), E_INVALIDARG);
    EXPECT_EQ(write(too_large), E_INVALIDARG);
    EXPECT_EQ(socket->ReadComplete(reading.get()), E_NOTIMPL);
    EXPECT_EQ(read(reading), S_OK);
    // One read is already pending, and the socket takes no second one beside it.
    EXPECT_EQ(read(second), E_UNEXPECTED);
    EXPECT_EQ(close(), S_OK);
    EXPECT_EQ(reading.wait(), (outcome{E_ABORT, 0}));
    EXPECT_EQ(control.receive(1), "");
    EXPECT_EQ(close(), E_UNEXPECTED);
    EXPECT_EQ(read(reading), E_UNEXPECTED);
}

TEST_F(socks_udp_socket, reports_why_it_cannot_be_bound) {
    // An empty relay name gives -1 and an IPv6 relay counts as a refusal. For a name that cannot
    // be found, any error will do.
    EXPECT_EQ(bind_to_relay("\3\0"s), -1);
    EXPECT_EQ(bind_to_relay("\4" + std::string(16, '6')), layer_proxy_refused);
    EXPECT_NE(bind_to_relay("\3\x0Cunknown.test"), 0);
    request reading(started, 1500);
    EXPECT_EQ(read(reading), E_UNEXPECTED);

    // The relay already holds this port, so the bind fails before an answer from the proxy is
    // needed; none is played here.
    socket = make_socks_udp_socket(started, proxy_at(proxy.port()));
    EXPECT_EQ(
        binding.run([&](auto* operation) { return socket->BindAsync(loopback, relay.port(), operation); }),
        (outcome{platform::socket_address_in_use, 0}));
}

TEST_F(socks_udp_socket, aborts_a_write_when_it_is_closed) {
    ASSERT_EQ(bind_to_relay(), 0);
    request writing(started, std::string(1400, 'x')), second(started, "x");
    // All three calls run in one go on the frame thread, so the completion of the write cannot be
    // delivered before Close, and the result is certain to be E_ABORT.
    started.run([&] {
        EXPECT_EQ(socket->Write(writing.get()), S_OK);
        EXPECT_EQ(socket->Write(second.get()), E_UNEXPECTED);
        EXPECT_EQ(socket->Close(), S_OK);
    });
    EXPECT_EQ(writing.wait(), (outcome{E_ABORT, 0}));
}

// With the whole reply, Close races with the look-up.
TEST_F(socks_udp_socket, ends_the_bind_once_when_it_is_closed_at_any_byte) {
    const std::string reply = "\5\0\0\3\x0Arelay.test\4\4"s;
    // The reply has 17 bytes, and the loop includes the full size. Up to 16 the bind is still
    // waiting for the proxy and must be aborted; at 17 it may also have succeeded before Close
    // came.
    for (std::size_t size = 0; size <= reply.size(); ++size) {
        bind(reply.substr(0, size));
        EXPECT_EQ(close(), S_OK);
        EXPECT_THAT(binding.wait().error, testing::AnyOf(E_ABORT, size == reply.size() ? 0 : E_ABORT));
        EXPECT_EQ(control.receive(1), "");
        EXPECT_EQ(close(), E_UNEXPECTED);
        EXPECT_FALSE(binding.has_ended());
    }
}

} // namespace
} // namespace framework
