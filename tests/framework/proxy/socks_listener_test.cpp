/*
 * Plays a SOCKS5 proxy by hand against the frame's listener, which asks the proxy to listen on its
 * behalf. Open sends the request and completes with the proxy's first reply, which says where it
 * listens; Accept completes with the second, which announces the peer, and hands over the same
 * connection as a socket. The request named waiting carries Open and most Accepts in turn, so each
 * must complete before the next starts. Other calls also go through its start, merely to run on
 * the frame thread and return their HRESULT.
 */
#include "framework/proxy/scripted_proxy.h"
#include "interfaces/frame/asyn_tcp_listener.h"
#include "plugin_support/com/string_setter.h"

namespace framework {
namespace {

const std::string bind_request = "\5\2\0\1\x0A\1\2\3\0\x15"s;

class socks_listener : public testing::Test {
protected:
    socks_listener() {
        started.run([&] {
            const plugin_support::STRING_EX peer("10.1.2.3");
            started.frame->CreateSock5TcpListener(proxy_at(proxy.port()), peer, 21, listener.out());
        });
    }

    // Returns the proxy's end of the connection.
    plain_socket open(const std::string& reply) {
        // Does not wait for Open to complete, so a test can pass a partial or empty reply and act
        // while Open is still pending.
        EXPECT_EQ(waiting.start([&](auto* operation) { return listener->Open(9, operation); }), S_OK);
        return proxy.serve({without_login, {bind_request, reply}});
    }
    HRESULT accept(request& accepting) {
        return accepting.start([&](auto* operation) { return listener->Accept(operation); });
    }
    HRESULT close() {
        return waiting.start([&](auto*) { return listener->Close(); });
    }
    std::string local_address() {
        std::string host;
        std::uint16_t port = 0;
        plugin_support::CStringSetter setter(&host);
        const HRESULT got = waiting.start([&](auto*) { return listener->GetLocalAddress(&setter, &port); });
        return got == S_OK ? host + ':' + std::to_string(port) : "closed";
    }
    // Also clears the object in the operation. Otherwise the operation would keep a reference, and
    // dropping the returned socket would not close the connection. The result is null if nothing
    // was accepted.
    com_ptr<IAsynTcpSocket> take_accepted() {
        com_ptr<IUnknown> object;
        waiting->GetOpObject(object.out());
        waiting->SetOpObject(nullptr);
        return object.as<IAsynTcpSocket>();
    }

    started_frame started;
    scripted_proxy proxy;
    com_ptr<IAsynTcpListener> listener;
    request waiting{started};
};

TEST_F(socks_listener, hands_over_one_connection_that_outlives_it) {
    EXPECT_EQ(local_address(), "closed");
    const plain_socket client = open("\5\0\0\1\0\0\0\0\x04\x38"s);
    EXPECT_EQ(waiting.wait().error, 0);
    EXPECT_EQ(local_address(), "127.0.0.1:1080");

    ASSERT_EQ(accept(waiting), S_OK);
    // The second reply has an IPv6 address: 4 bytes, then 16 of address and 2 of port. The "hello"
    // behind those 22 bytes already belongs to the accepted connection and must not get lost.
    client.send("\5\0\0\4"s + std::string(18, '6') + "hello");
    EXPECT_EQ(waiting.wait().error, 0);
    EXPECT_EQ(local_address(), "127.0.0.1:1080");
    com_ptr<IAsynTcpSocket> accepted = take_accepted();
    ASSERT_TRUE(accepted);

    // The one connection to the proxy has been given away, so a further Accept starts but
    // completes with -1.
    ASSERT_EQ(accept(waiting), S_OK);
    EXPECT_EQ(waiting.wait().error, -1);
    EXPECT_EQ(close(), S_OK);
    request reading(started, 5);
    EXPECT_EQ(reading.run([&](auto* operation) { return accepted->ReadComplete(operation); }).bytes, 5u);
    EXPECT_EQ(reading.text(5), "hello");
    // This was the last reference to the socket, so the proxy's end now reads the end of the
    // stream.
    accepted = nullptr;
    EXPECT_EQ(client.receive(1), "");
}

TEST_F(socks_listener, accepts_nothing_before_the_proxy_listens_or_after_it_has_refused) {
    request early(started);
    EXPECT_EQ(accept(early), E_UNEXPECTED);
    // The empty reply keeps Open pending, and Accept is still rejected at once. After the refusal
    // below it does start, but completes with -1.
    const plain_socket client = open("");
    EXPECT_EQ(accept(early), E_UNEXPECTED);
    client.send("\5\2\0\1\0\0\0\0\0\0"s);
    EXPECT_EQ(waiting.wait().error, layer_proxy_refused);
    ASSERT_EQ(accept(waiting), S_OK);
    EXPECT_EQ(waiting.wait().error, -1);
}

TEST_F(socks_listener, ends_once_when_it_is_closed_at_any_byte_and_opens_again) {
    const std::string replies = granted + granted;
    // The two replies have 10 bytes each, so size runs from 0 to 19. Up to 9 the pending request
    // is Open; from 10 on Open has succeeded and Close has to abort Accept. At 19 the second reply
    // lacks one byte.
    for (std::size_t size = 0; size < replies.size(); ++size) {
        const plain_socket client = open(replies.substr(0, size));
        if (size >= granted.size()) {
            ASSERT_EQ(waiting.wait().error, 0);
            ASSERT_EQ(accept(waiting), S_OK);
        }
        EXPECT_EQ(close(), S_OK);
        EXPECT_EQ(waiting.wait().error, layer_aborted);
        EXPECT_FALSE(take_accepted());
        EXPECT_EQ(client.receive(1), "");
        // The listener is already closed, so this changes nothing. The loop then opens the same
        // listener again.
        EXPECT_EQ(close(), E_UNEXPECTED);
        EXPECT_FALSE(waiting.has_ended());
    }
}

} // namespace
} // namespace framework
