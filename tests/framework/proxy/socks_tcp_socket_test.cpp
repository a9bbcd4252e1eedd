/*
 * Tests the frame's TCP socket that connects through a SOCKS5 proxy, with the test thread playing
 * the proxy. A request starts the connect on the frame thread, the script answers step by step,
 * and the request then completes once with the result. Much of the code checks that single
 * completion when the proxy fails or when the socket is closed or released in mid-negotiation. The
 * last test stops the frame during a negotiation and counts the references left on the operation.
 */
#include "framework/proxy/scripted_proxy.h"
#include "platform/error.h"
#include "support/fast_clock.h"

#include <thread>

namespace framework {
namespace {

using testing::AnyOf;

// The three steps are the choice of method, the login and the request for "host" at port 0x0050,
// which is 80. Tests copy this script and lengthen, shorten or cut it.
const std::vector<socks_exchange> connect_with_login{
    {"\5\2\0\2"s, "\5\2"},
    {"\1\2me\2pw", "\1\0"s},
    {"\5\1\0\3\4host\0\x50"s, granted},
};

class socks_tcp_socket : public testing::Test {
protected:
    // The completion arrives at connecting, so a test has to wait for it before it starts another
    // connect.
    HRESULT connect() {
        return connecting.start(
            [&](auto* operation) { return socket->Connect(operation, 4, "host", 80, 0); });
    }
    HRESULT close() {
        return connecting.start([&](auto*) { return socket->Close(); });
    }
    // Returns the error of the one completion.
    std::int32_t only_result() {
        const std::int32_t error = connecting.wait().error;
        // The empty call makes a round trip through the frame thread, so a second completion that
        // was already on its way shows up in the check below.
        started.run([] {});
        EXPECT_FALSE(connecting.has_ended());
        return error;
    }

    started_frame started;
    scripted_proxy proxy;
    com_ptr<IAsynProxyTcpSocket> socket = make_socks_socket(started, proxy_at(proxy.port(), "me", "pw"));
    request connecting{started};
};

TEST_F(socks_tcp_socket, is_made_only_for_socks5_from_a_plain_socket_on_the_frame_thread) {
    com_ptr<IAsynTcpSocket> plain;
    // Port 1 is never contacted, because creating the socket does not connect it.
    const auto create = [&](IAsynTcpSocket* reference, std::uint32_t type) {
        com_ptr<IAsynProxyTcpSocket> made;
        return started.frame->CreateProxyTcpSocket(reference, type, proxy_at(1), made.out());
    };
    started.run([&] {
        started.frame->CreateTcpSocket(plain.out());
        EXPECT_EQ(create(plain.get(), 2), E_NOTIMPL);
        EXPECT_EQ(create(socket.get(), 1), E_UNEXPECTED);
        EXPECT_EQ(create(nullptr, 1), E_UNEXPECTED);
    });
    // The same arguments as a valid call, but made on the test thread, which is what gets it
    // rejected.
    EXPECT_EQ(create(plain.get(), 1), E_UNEXPECTED);
    EXPECT_TRUE(socket.as<IAsynTcpSocket>());
}

TEST_F(socks_tcp_socket, keeps_the_data_that_arrives_with_the_reply) {
    ASSERT_EQ(connect(), S_OK);
    auto script = connect_with_login;
    // The reply and the data leave in a single send, so the negotiation may receive both together
    // and has to leave "hello" for the first read.
    script.back().reply += "hello";
    const plain_socket client = proxy.serve(script);
    EXPECT_EQ(connecting.wait(), (outcome{0, 0}));

    request reading(started, 5);
    EXPECT_EQ(reading.run([&](auto* operation) { return socket->ReadComplete(operation); }), (outcome{0, 5}));
    EXPECT_EQ(reading.text(5), "hello");
    started.run([&] {
        std::uint32_t address;
        std::uint16_t port;
        EXPECT_EQ(socket->GetPeerAddress(&address, &port), S_OK);
        // The peer is the proxy, to which the connection really goes, and not port 80 of the
        // target.
        EXPECT_EQ(port, proxy.port());
    });
}

TEST_F(socks_tcp_socket, sends_no_request_when_it_connects_to_the_proxy_only) {
    ASSERT_EQ(connecting.start([&](auto* operation) { return socket->ConnectToProxy(operation); }), S_OK);
    const plain_socket client = proxy.serve({connect_with_login[0], connect_with_login[1]});
    EXPECT_EQ(only_result(), 0);
    EXPECT_EQ(close(), S_OK);
    // An empty result means that the stream ended without another byte, so no request followed the
    // login.
    EXPECT_EQ(client.receive(1), "");
}

TEST_F(socks_tcp_socket, negotiates_once_until_it_is_closed) {
    // Called on the test thread, unlike the connects that go through start.
    EXPECT_EQ(socket->Connect(connecting.get(), 4, "host", 80, 0), E_ACCESSDENIED);
    EXPECT_EQ(connecting.start([&](auto* operation) { return socket->Connect(operation, 0, "", 80, 0); }),
              E_INVALIDARG);
    EXPECT_EQ(close(), E_UNEXPECTED);
    ASSERT_EQ(connect(), S_OK);
    EXPECT_EQ(started.frame->PostCompletion(connecting.get()), E_INVALIDARG); // it is busy
    proxy.serve({{"\5\2\0\2"s, "\5\xFF"}});
    EXPECT_EQ(only_result(), layer_proxy_refused);
    // A failed negotiation still occupies the socket. Close has to come first, and then the same
    // socket can connect again.
    EXPECT_EQ(connect(), E_UNEXPECTED);

    EXPECT_EQ(close(), S_OK);
    ASSERT_EQ(connect(), S_OK);
    proxy.serve(connect_with_login);
    EXPECT_EQ(only_result(), 0);
}

TEST_F(socks_tcp_socket, reports_a_proxy_that_is_missing_or_hangs_up) {
    ASSERT_EQ(connect(), S_OK);
    // The last reply breaks off after 3 of its 10 bytes. The returned connection is a temporary,
    // so it closes at the end of this statement, and that is the hang-up.
    proxy.serve({connect_with_login[0], connect_with_login[1], {connect_with_login[2].expected, "\5\0\0"s}});
    EXPECT_EQ(only_result(), platform::socket_shut_down);

    const reserved_port nobody;
    socket = make_socks_socket(started, proxy_at(nobody.port()));
    ASSERT_EQ(connect(), S_OK);
    EXPECT_EQ(only_result(), platform::socket_connection_refused);
}

TEST(socks_tcp_socket_with_fast_clock, gives_up_on_a_silent_proxy) {
    const fast_clock clock(1000);
    started_frame started;
    // The system completes the connection from the backlog, but nobody accepts it or answers the
    // greeting, so only the socket's own time limit can end the request.
    const plain_listener silent;
    const auto socket = make_socks_socket(started, proxy_at(silent.port()));
    request connecting(started);
    EXPECT_EQ(connecting.run([&](auto* operation) { return socket->ConnectToProxy(operation); }),
              (outcome{platform::socket_shut_down, 0}));
}

// The proxy stops after each byte of its replies in turn.
TEST_F(socks_tcp_socket, ends_once_when_it_is_closed_or_released_at_any_byte) {
    const std::function<void()> endings[] = {
        [&] { EXPECT_EQ(close(), S_OK); }, [&] { started.run([&] { socket = nullptr; }); },
        [&] { socket = nullptr; }, // not on the frame thread
    };
    // Each round removes one byte from the end of the script and drops an exchange once its reply
    // is empty. The replies have 2, 2 and 10 bytes, so each ending meets 14 stopping points, from
    // one missing byte down to no reply at all.
    for (const auto& end : endings)
        for (auto script = connect_with_login; !script.empty();) {
            if (script.back().reply.empty()) {
                script.pop_back();
                continue;
            }
            script.back().reply.pop_back();
            socket = make_socks_socket(started, proxy_at(proxy.port(), "me", "pw"));
            ASSERT_EQ(connect(), S_OK);
            const plain_socket client = proxy.serve(script);
            end();
            EXPECT_EQ(only_result(), layer_aborted);
            EXPECT_EQ(client.receive(1), "");
        }
}

// Close comes after 0, 1, 2... turns of the loop, so it also meets connects, sends and finished steps.
TEST_F(socks_tcp_socket, ends_once_when_it_is_closed_after_any_turn_of_the_loop) {
    // The rounds go on until a connect completes before Close reaches it and gives 0; until then
    // each must give layer_aborted.
    std::int32_t error = layer_aborted;
    for (int turns = 0; error == layer_aborted && turns < 200; ++turns) {
        const scripted_proxy eager;
        // The thread is joined before eager is destroyed. If Close came before the connection was
        // made, accept would block for good, so the shutdown at the end of the round wakes it.
        std::jthread replying([&] {
            const plain_socket client = eager.accept();
            // Both replies go out at once, without waiting for the client's messages. The plain
            // send tolerates a client that is already gone, and the receive asks for more than the
            // client sends, so it holds the connection open until the client closes.
            const std::string replies = "\5\2\1\0"s + granted;
            ::send(client.get(), replies.data(), replies.size(), MSG_NOSIGNAL);
            client.receive(100);
        });
        socket = make_socks_socket(started, proxy_at(eager.port(), "me", "pw"));
        const auto countdown = platform::make_object<message_sink>();
        // Each message posts its successor, so every count costs one more turn of the frame's loop
        // before Close is called.
        countdown->on_message = [&](std::uint32_t left, auto, auto) {
            if (left == 0)
                socket->Close();
            else
                started.frame->PostMessage(countdown.get(), left - 1, 0, 0);
        };
        started.frame->RegisterMessageSink(countdown.get());
        started.run([&] {
            EXPECT_EQ(socket->Connect(connecting.get(), 4, "host", 80, 0), S_OK);
            // The count starts at 0, 1, 4, 9 and so on, which reaches late moments in few rounds.
            // With 0, Close comes directly after Connect, before the loop has run at all.
            countdown->OnMessage(turns * turns, 0, 0);
        });
        error = only_result();
        EXPECT_THAT(error, AnyOf(0, layer_aborted));
        started.run([&] {
            started.frame->UnregisterMessageSink(countdown.get());
            socket = nullptr;
        });
        ::shutdown(eager.get(), SHUT_RDWR); // the connect may never have been made
    }
}

TEST(socks_tcp_socket_at_the_stop, releases_the_operation_of_a_negotiation) {
    // The socket is released either during the stop or, in the second round, after it, when the
    // local variable goes out of scope while the frame object still exists.
    for (const bool outlives_the_stop : {false, true}) {
        com_ptr<IAsynIoOperation> operation;
        {
            started_frame started;
            const scripted_proxy proxy;
            auto socket = make_socks_socket(started, proxy_at(proxy.port()));
            started.run([&] {
                started.frame->CreateAsynIoOperation(platform::make_object<operation_sink>().get(),
                                                     operation.out());
                operation->SetOpParam(0);
                socket->ConnectToProxy(operation.get());
                operation->Detach();
            });
            // The greeting gets no answer, so the negotiation is still pending when the frame
            // stops.
            const plain_socket client = proxy.serve({{without_login.expected, ""}});
            started.stop([&] {
                if (!outlives_the_stop) socket = nullptr;
            });
        }
        // detach hands over the last expected reference. A count other than 0 would mean that
        // something still holds the operation.
        EXPECT_EQ(operation.detach()->Release(), 0u);
    }
}

} // namespace
} // namespace framework
