/*
 * Exchanges UDP datagrams and a ping over the loopback address, using sockets created by a started
 * frame. Requests start the socket calls and yield an outcome of error and byte count, while
 * direct calls go through started.run. A UDP socket has to be bound before it can read, and an
 * ICMP socket opened before its time to live can be set.
 */
#include "framework/request.h"
#include "interfaces/frame/asyn_icmp_socket.h"
#include "interfaces/frame/asyn_udp_socket.h"
#include "platform/error.h"

#include <arpa/inet.h>
#include <netinet/ip.h>
#include <netinet/ip_icmp.h>

namespace framework {
namespace {

const std::uint32_t loopback = htonl(INADDR_LOOPBACK);

class datagrams : public testing::Test {
protected:
    com_ptr<IAsynUdpSocket> create() {
        com_ptr<IAsynUdpSocket> made;
        started.run([&] { EXPECT_EQ(started.frame->CreateUdpSocket(made.out()), S_OK); });
        return made;
    }
    std::uint16_t port_of(IAsynUdpSocket& socket) {
        std::uint16_t port = 0;
        started.run([&] { EXPECT_EQ(socket.GetLocalAddress(nullptr, &port), S_OK); });
        return port;
    }

    started_frame started;
};

TEST_F(datagrams, travel_one_by_one_with_the_address_of_their_sender) {
    const auto near = create(), far = create();
    // Ten bytes hold "datagram" with its 8, but not the 15 of "longer than ten" further down.
    request received(started, 10);
    const auto read = [&](auto* it) { return far->Read(it); };
    // Refused because the socket is not bound yet. A refused start leaves the request usable: the
    // same one is started again below.
    EXPECT_EQ(received.start(read), E_UNEXPECTED);
    started.run([&] {
        EXPECT_EQ(near->Bind(0), S_OK);
        EXPECT_EQ(far->Bind(0), S_OK);
        EXPECT_EQ(far->Bind(0), E_UNEXPECTED);
    });
    // The read is already waiting when the datagram is sent, and is completed by it.
    EXPECT_EQ(received.start(read), S_OK);

    const auto write = [&](auto* it) { return near->Write(it); };
    request sent(started, "datagram");
    sent->SetPeerAddress(loopback, port_of(*far));
    EXPECT_EQ(sent.run(write), (outcome{0, 8}));
    EXPECT_EQ(received.wait(), (outcome{0, 8}));
    EXPECT_EQ(received.text(8), "datagram");
    std::uint32_t address;
    std::uint16_t port;
    received->GetPeerAddress(&address, &port);
    EXPECT_EQ(address, loopback);
    EXPECT_EQ(port, port_of(*near));

    request longer(started, "longer than ten");
    longer->SetPeerAddress(loopback, port_of(*far));
    longer.run(write);
    // A datagram that does not fit ends the read with an error; its first ten bytes do not count
    // as a success.
    EXPECT_EQ(received.run(read).error, platform::socket_message_too_long);
}

TEST_F(datagrams, bind_asynchronously_through_an_operation) {
    const auto first = create();
    started.run([&] { EXPECT_EQ(first->Bind(0), S_OK); });
    const std::uint16_t taken = port_of(*first);
    com_ptr<IAsynUdpSocket2> second;
    started.run([&] { EXPECT_EQ(started.frame->CreateUdpSocket2(second.out()), S_OK); });
    const auto bind_to = [&](std::uint16_t port) {
        // The port is captured by value because the returned function outlives the parameter of
        // bind_to.
        return [&, port](auto* it) { return second->BindAsync(loopback, port, it); };
    };
    // A port in use is reported through the operation, not by the call. The socket remains unbound
    // and may try again, as it does below with port 0.
    EXPECT_EQ(request(started).run(bind_to(taken)), (outcome{platform::socket_address_in_use, 0}));
    request unusable(started);
    unusable->SetOpParam(-1);
    // With the parameter -1 the call is accepted, yet the operation is never completed. The later
    // bind that does end gives it time to show otherwise.
    EXPECT_EQ(unusable.start(bind_to(taken)), S_OK);
    EXPECT_EQ(request(started).run(bind_to(0)), (outcome{0, 0}));
    EXPECT_FALSE(unusable.has_ended());
}

TEST_F(datagrams, carry_a_ping) {
    com_ptr<IAsynIcmpSocket> socket;
    HRESULT opened{};
    started.run([&] {
        EXPECT_EQ(started.frame->CreateIcmpSocket(socket.out()), S_OK);
        EXPECT_EQ(socket->SetTtl(5), E_UNEXPECTED);
        opened = socket->Open();
    });
    // Opening a raw socket needs a privilege on Linux, so its absence skips the test and does not
    // fail it.
    if (opened == E_FAIL) GTEST_SKIP() << "raw sockets are not allowed here";
    started.run([&] {
        EXPECT_EQ(socket->Open(), E_UNEXPECTED);
        EXPECT_EQ(socket->SetTtl(5), S_OK);
    });
    icmphdr message{.type = ICMP_ECHO, .code = 0, .checksum = 0, .un = {}};
    // All other fields are zero, so the Internet checksum is the complement of the first 16-bit
    // word alone: type 8 and code 0 make 0x0800, and its complement is 0xF7FF in network order.
    message.checksum = static_cast<std::uint16_t>(~htons(ICMP_ECHO << 8));
    request ping(started, {reinterpret_cast<const char*>(&message), sizeof message});
    ping->SetPeerAddress(loopback, 0);
    EXPECT_EQ(ping.run([&](auto* it) { return socket->Write(it); }), (outcome{0, sizeof message}));
    // Every ICMP message of this machine arrives, ours first.
    request reply(started, 1500);
    // A raw socket delivers the IP header in front of the ICMP message. The pointer looks into the
    // request's buffer and so shows the latest message after each read.
    const auto* const ip = reinterpret_cast<const iphdr*>(reply.data());
    std::vector<int> times_to_live;
    // Reads up to the echo reply. The byte behind the 20-byte IP header is the ICMP type.
    do {
        ASSERT_EQ(reply.run([&](auto* it) { return socket->Read(it); }).error, 0);
        times_to_live.push_back(ip->ttl);
    } while (reply.data()[sizeof *ip] != ICMP_ECHOREPLY);
    // The request was sent with a time to live of 5 and arrives here as well; the reply carries a
    // value of its own.
    EXPECT_THAT(times_to_live, testing::Contains(5));
}

} // namespace
} // namespace framework
