/*
 * Checks how a listener turns incoming connections into completed accepts. It is opened
 * asynchronously on the loopback address, and port_of then finds out which port it got. Each
 * accept is a request whose operation carries the accepted socket as its object once it has
 * completed. Accepts are refused until the listener is open, and closing it aborts those still
 * waiting.
 */
#include "framework/request.h"
#include "interfaces/frame/asyn_tcp_listener.h"
#include "interfaces/frame/asyn_tcp_socket.h"
#include "platform/error.h"
#include "plugin_support/com/string_setter.h"

#include <arpa/inet.h>

namespace framework {
namespace {

class tcp_listener : public testing::Test {
protected:
    com_ptr<IAsynTcpListener2> create() {
        com_ptr<IAsynTcpListener2> made;
        started.run([&] { EXPECT_EQ(started.frame->CreateTcpListener2(made.out()), S_OK); });
        return made;
    }
    outcome open(IAsynTcpListener2& listener, std::uint16_t port) {
        // With port 0 the system picks a free port, so tests do not depend on a fixed one.
        return request(started).run(
            [&](auto* it) { return listener.Open2(htonl(INADDR_LOOPBACK), port, it); });
    }
    std::uint16_t port_of(IAsynTcpListener2& listener) {
        std::uint16_t port = 0;
        started.run([&] {
            std::string address;
            // Writes into the string above, which therefore has to exist first and outlive the
            // setter.
            plugin_support::CStringSetter setter(&address);
            EXPECT_EQ(listener.GetLocalAddress(&setter, &port), S_OK);
            EXPECT_EQ(address, "127.0.0.1");
        });
        return port;
    }

    started_frame started;
};

TEST_F(tcp_listener, hands_each_connection_to_an_accept) {
    const auto listener = create();
    EXPECT_EQ(open(*listener, 0), (outcome{0, 0}));
    const std::uint16_t port = port_of(*listener);
    const auto accept = [&](auto* it) { return listener->Accept(it); };
    request accepts[3]{request(started), request(started), request(started)};
    // All three accepts wait before the first client arrives, so several have to be pending at
    // once.
    for (request& waiting : accepts) EXPECT_EQ(waiting.start(accept), S_OK);

    com_ptr<IAsynTcpSocket> clients[3];
    for (com_ptr<IAsynTcpSocket>& client : clients) {
        started.run([&] { started.frame->CreateTcpSocket(client.out()); });
        // Each client is connected before the next one starts. The loop below relies on this order
        // when it pairs client i with accept i.
        EXPECT_EQ(
            request(started).run([&](auto* it) { return client->Connect(it, 9, "127.0.0.1", port, 0); }),
            (outcome{0, 0}));
    }
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(accepts[i].wait(), (outcome{0, 0}));
        com_ptr<IUnknown> object;
        accepts[i]->GetOpObject(object.out());
        // The operation holds a plain IUnknown; asking it for the socket interface shows that a
        // usable socket was handed over.
        const auto accepted = object.as<IAsynTcpSocket>();
        ASSERT_TRUE(accepted);
        started.run([&] {
            // Index 0 takes the client's own end and index 1 the peer as the accepted socket sees
            // it. Equal ports show that both are ends of one connection; the address is the same
            // for every client.
            std::uint32_t address[2];
            std::uint16_t ports[2];
            clients[i]->GetLocalAddress(address, ports);
            EXPECT_EQ(accepted->GetPeerAddress(address + 1, ports + 1), S_OK);
            EXPECT_EQ(ports[0], ports[1]);
        });
        EXPECT_EQ(request(started, "hi").run([&](auto* it) { return accepted->Write(it); }), (outcome{0, 2}));
        EXPECT_EQ(request(started, 2).run([&](auto* it) { return clients[i]->Read(it); }), (outcome{0, 2}));
    }
}

TEST_F(tcp_listener, ends_its_accepts_when_it_is_closed) {
    const auto listener = create();
    EXPECT_EQ(request(started).start([&](auto* it) { return listener->Accept(it); }), E_UNEXPECTED);
    EXPECT_EQ(open(*listener, 0), (outcome{0, 0}));
    const std::uint16_t port = port_of(*listener);
    request accept(started);
    accept->SetOpObject(listener.get()); // left over from an earlier use
    EXPECT_EQ(accept.start([&](auto* it) { return listener->Accept(it); }), S_OK);

    const auto second = create();
    // The port is still held by the first listener. The failed open leaves the second one closed,
    // so its Close is refused below, but it may be opened again later.
    EXPECT_EQ(open(*second, port), (outcome{platform::socket_address_in_use, 0}));
    started.run([&] {
        EXPECT_EQ(listener->Open(0, nullptr), E_UNEXPECTED);
        EXPECT_EQ(second->Close(), E_UNEXPECTED);
        EXPECT_EQ(listener->Close(), S_OK);
    });
    EXPECT_EQ(accept.wait(), (outcome{platform::operation_aborted, 0}));
    com_ptr<IUnknown> object;
    accept->GetOpObject(object.out());
    // An aborted accept clears the object, or the caller could take the leftover listener for an
    // accepted connection.
    EXPECT_FALSE(object);
    // The same port can be opened as soon as the first listener has let go of it.
    EXPECT_EQ(open(*second, port), (outcome{0, 0}));
}

} // namespace
} // namespace framework
