#include "platform/net/socket.h"

#include "platform/loopback.h"
#include "platform/queue_test.h"
#include "support/own_network.h"

#include <sys/resource.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

namespace {

using namespace platform;

// Waits for the pending connect and returns its result.
std::uint32_t outcome(const unique_handle& socket, const unique_handle& event) {
    EXPECT_EQ(wait(event.get(), timeout_ms), wait_status::signalled);
    const auto report = read_activities(socket.get());
    EXPECT_EQ(report->activities, unsigned{socket_connected});
    return report->error;
}

std::uint32_t connect_and_wait(const unique_handle& socket, const unique_handle& event, endpoint to) {
    if (connect(socket.get(), to)) return no_error;
    return last_error() == socket_would_block ? outcome(socket, event) : last_error();
}

TEST(socket, tries_one_address_after_the_other) {
    const loopback::listener server;
    const loopback::closed_port closed;
    const unique_handle socket = create_tcp_socket();
    const unique_handle event = create_event(reset::automatic);
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(bind_event(socket.get(), event.get(), socket_connected));
        EXPECT_EQ(connect_and_wait(socket, event, closed.place), socket_connection_refused);
    }
    ASSERT_TRUE(bind_event(socket.get(), event.get(), socket_connected));
    EXPECT_EQ(connect_and_wait(socket, event, server.place), no_error);
    EXPECT_EQ(peer_endpoint(socket.get()), server.place);
    EXPECT_FALSE(connect(socket.get(), server.place));
    EXPECT_EQ(last_error(), socket_already_connected);
}

TEST(socket, signals_nothing_before_it_connects) {
    const unique_handle socket = create_tcp_socket();
    const unique_handle event = create_event(reset::manual);
    ASSERT_TRUE(bind_event(socket.get(), event.get(), socket_connected));
    EXPECT_EQ(wait(event.get(), 20), wait_status::timed_out);
}

TEST(socket, connects_many_at_a_time_each_with_its_event) {
    constexpr int count = 300;
    const loopback::listener server(count);
    const loopback::closed_port closed;
    struct attempt {
        unique_handle socket = create_tcp_socket();
        unique_handle event = create_event(reset::automatic);
    };
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&] {
            std::vector<attempt> attempts(count / 4);
            for (const endpoint to : {closed.place, server.place}) {
                std::vector<std::size_t> in_flight;
                for (std::size_t i = 0; i < attempts.size(); ++i) {
                    ASSERT_TRUE(
                        bind_event(attempts[i].socket.get(), attempts[i].event.get(), socket_connected));
                    if (!connect(attempts[i].socket.get(), to) && last_error() == socket_would_block)
                        in_flight.push_back(i);
                }
                for (const std::size_t i : in_flight)
                    EXPECT_EQ(outcome(attempts[i].socket, attempts[i].event),
                              to == closed.place ? socket_connection_refused : no_error);
            }
            for (const attempt& it : attempts) EXPECT_EQ(peer_endpoint(it.socket.get()), server.place);
        });
}

TEST(socket, refuses_a_second_live_listener_but_rebinds_at_once) {
    auto first = std::make_optional<loopback::listener>();
    const endpoint place = first->place;
    const unique_handle client = loopback::connect_to(place);
    auto accepted = accept(first->socket.get());
    ASSERT_TRUE(accepted);

    const auto listens = [](endpoint at) {
        const unique_handle socket = create_tcp_socket();
        return bind(socket.get(), at) && listen(socket.get(), 5);
    };
    EXPECT_FALSE(listens(place));
    EXPECT_EQ(last_error(), socket_address_in_use);
    EXPECT_FALSE(listens({0, place.port}));
    EXPECT_EQ(last_error(), socket_address_in_use);

    // The side that closes first stays in TIME_WAIT for a minute.
    first.reset();
    accepted.reset();
    EXPECT_TRUE(listens(place));
}

TEST(socket, keeps_a_second_datagram_socket_out) {
    const loopback::datagram_socket first;
    const unique_handle second = create_udp_socket();
    EXPECT_FALSE(bind(second.get(), first.place));
    EXPECT_EQ(last_error(), socket_address_in_use);
}

TEST(socket, signals_a_waiting_connection) {
    const loopback::listener server;
    const unique_handle event = create_event(reset::automatic);
    ASSERT_TRUE(bind_event(server.socket.get(), event.get(), socket_incoming));
    EXPECT_FALSE(accept(server.socket.get()));
    EXPECT_EQ(last_error(), socket_would_block);
    const unique_handle clients[] = {loopback::connect_to(server.place), loopback::connect_to(server.place)};
    for (const unique_handle& client : clients) {
        ASSERT_EQ(wait(event.get(), timeout_ms), wait_status::signalled);
        EXPECT_EQ(read_activities(server.socket.get())->activities, unsigned{socket_incoming});
        const auto accepted = accept(server.socket.get());
        ASSERT_TRUE(accepted);
        EXPECT_EQ(accepted->peer, local_endpoint(client.get()));
    }
}

TEST(socket, signals_datagrams_until_none_is_left) {
    const loopback::datagram_socket one, other;
    const unique_handle event = create_event(reset::manual);
    ASSERT_TRUE(bind_event(one.socket.get(), event.get(), socket_readable | socket_writable));
    ASSERT_EQ(wait(event.get(), timeout_ms), wait_status::signalled);
    EXPECT_EQ(read_activities(one.socket.get())->activities, unsigned{socket_writable});
    EXPECT_EQ(wait(event.get(), 0), wait_status::timed_out);

    for (const char* text : {"a", "b"}) ASSERT_TRUE(send_datagram(other.socket.get(), text, 1, one.place));
    char letter;
    endpoint from;
    for (const char expected : {'a', 'b'}) {
        ASSERT_EQ(wait(event.get(), timeout_ms), wait_status::signalled);
        EXPECT_EQ(read_activities(one.socket.get())->activities, unsigned{socket_readable});
        EXPECT_EQ(receive_datagram(one.socket.get(), &letter, 1, from), 1u);
        EXPECT_EQ(letter, expected);
        EXPECT_EQ(from, other.place);
    }
    EXPECT_FALSE(receive_datagram(one.socket.get(), &letter, 1, from));
    EXPECT_EQ(last_error(), socket_would_block);

    // Once unbound, the event is no longer set.
    ASSERT_TRUE(bind_event(one.socket.get(), handle::none, 0));
    ASSERT_TRUE(send_datagram(other.socket.get(), "too long", 8, one.place));
    EXPECT_EQ(wait(event.get(), 20), wait_status::timed_out);
    EXPECT_FALSE(receive_datagram(one.socket.get(), &letter, 1, from));
    EXPECT_EQ(last_error(), socket_message_too_long);
}

TEST(socket, may_be_closed_while_its_event_is_due) {
    const loopback::closed_port closed;
    const unique_handle event = create_event(reset::automatic);
    for (int i = 0; i < 200; ++i) {
        const unique_handle socket = create_tcp_socket();
        ASSERT_TRUE(bind_event(socket.get(), event.get(), socket_connected));
        connect(socket.get(), closed.place);
    }
}

TEST(socket, sends_raw_messages_only_with_the_privilege) {
    std::jthread([] {
        syscall(SYS_setresuid, 65534, 65534, 65534); // of this thread alone
        EXPECT_FALSE(create_icmp_socket());
        EXPECT_EQ(last_error(), socket_access_denied);
    });
    // A raw socket receives all ICMP messages of the machine.
    const bool allowed = run_in_own_network([] {
        const unique_handle socket = create_icmp_socket();
        ASSERT_TRUE(socket);
        completion_queue queue;
        io_request receiving, sending;
        const unsigned char ping[] = {8, 0, 0xF7, 0xFF, 0, 0, 0, 0}; // an echo request without data
        unsigned char answer[100];
        sending.peer = loopback::any_port;
        EXPECT_TRUE(set_time_to_live(socket.get(), 3));
        ASSERT_TRUE(queue.receive_from(socket.get(), receiving, answer, sizeof answer));
        ASSERT_TRUE(queue.send_to(socket.get(), sending, ping, sizeof ping));
        EXPECT_EQ(queue.take(timeout_ms), &sending);
        EXPECT_EQ(queue.take(timeout_ms), &receiving);
        EXPECT_EQ(receiving.peer.address, loopback::any_port.address);
        EXPECT_EQ(receiving.bytes, 28u); // with the IP header
    });
    if (!allowed) GTEST_SKIP() << "this user has no right to raw messages";
}

TEST(socket, raises_the_limit_of_open_descriptors) {
    const completion_queue queue;
    rlimit limit;
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
    EXPECT_EQ(limit.rlim_cur, limit.rlim_max);
}

} // namespace
