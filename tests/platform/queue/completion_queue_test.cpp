#include "platform/queue/completion_queue.h"

#include "platform/loopback.h"
#include "platform/queue_test.h"

#include <atomic>
#include <map>
#include <numeric>
#include <thread>
#include <vector>

namespace {

using namespace platform;

struct numbered_request : io_request {
    int thread = 0;
    int number = 0;
};

class completion_queue_test : public queue_test {};

TEST_F(completion_queue_test, returns_posted_packets_unchanged) {
    io_request first, second;
    first.error = 5;
    first.bytes = 7;
    queue.post(first);
    queue.post(second);
    expect(first, 5, 7);
    expect(second, 0, 0);
    EXPECT_EQ(queue.take(0), nullptr);
    EXPECT_EQ(queue.take(1), nullptr);
}

TEST_F(completion_queue_test, keeps_the_order_of_each_of_many_threads) {
    constexpr int threads = 8, packets = 20000;
    std::vector<std::vector<numbered_request>> sent;
    for (int thread = 0; thread < threads; ++thread) sent.emplace_back(packets);
    std::vector<std::jthread> posters;
    for (int thread = 0; thread < threads; ++thread)
        posters.emplace_back([&, thread] {
            for (int i = 0; i < packets; ++i) {
                sent[thread][i].thread = thread;
                sent[thread][i].number = i;
                queue.post(sent[thread][i]);
            }
        });
    std::vector<int> next(threads, 0);
    for (int i = 0; i < threads * packets; ++i) {
        auto* const packet = static_cast<numbered_request*>(queue.take(timeout_ms));
        ASSERT_TRUE(packet);
        ASSERT_EQ(packet->number, next[packet->thread]++);
    }
    EXPECT_EQ(queue.take(0), nullptr);
}

TEST_F(completion_queue_test, serves_sockets_during_a_flood_of_packets) {
    std::vector<loopback::connection> pairs(50);
    std::vector<io_request> receiving(pairs.size());
    char letter;
    io_request sending, packet;
    for (std::size_t i = 0; i < pairs.size(); ++i) {
        ASSERT_TRUE(queue.receive(pairs[i].near.get(), receiving[i], &letter, 1));
        ASSERT_TRUE(queue.send(pairs[i].far.get(), sending, "x", 1));
        expect(sending, no_error, 1);
    }
    queue.post(packet);
    std::size_t received = 0;
    int packets = 0;
    while (received < pairs.size() && packets < 1000) {
        if (queue.take(timeout_ms) != &packet) {
            ++received;
            continue;
        }
        ++packets;
        queue.post(packet);
    }
    EXPECT_EQ(received, pairs.size()); // none of them is starved
}

TEST_F(completion_queue_test, serves_the_requests_of_one_direction_in_their_order) {
    loopback::connection pair;
    char text[6] = {};
    io_request first, second, sent;
    ASSERT_TRUE(queue.receive(pair.near.get(), first, text, 2));
    ASSERT_TRUE(queue.receive(pair.near.get(), second, text + 2, 3));
    ASSERT_TRUE(queue.send(pair.far.get(), sent, "hello", 5));
    expect(sent, no_error, 5);
    expect(first, no_error, 2);
    expect(second, no_error, 3);
    EXPECT_STREQ(text, "hello");
}

TEST_F(completion_queue_test, a_busy_socket_does_not_starve_others) {
    loopback::connection busy, quiet;
    std::vector<char> sent(1000), received(sent.size());
    std::iota(sent.begin(), sent.end(), 0);
    std::vector<io_request> receiving(sent.size());
    io_request sending, quiet_receive;
    char letter;
    // Both ways to exceed the limit of consecutive requests: all at once, and one after the other.
    constexpr std::size_t at_once = 100;
    std::size_t started = 0, returned = 0, before_the_other = 0;
    const auto receive_next = [&] {
        ASSERT_TRUE(queue.receive(busy.near.get(), receiving[started], &received[started], 1));
        ++started;
    };
    while (started < at_once) receive_next();
    ASSERT_TRUE(queue.receive(quiet.near.get(), quiet_receive, &letter, 1));
    ASSERT_TRUE(queue.send(busy.far.get(), sending, sent.data(), sent.size()));
    expect(sending, no_error, sent.size());
    ASSERT_TRUE(queue.send(quiet.far.get(), sending, "x", 1));
    while (returned < sent.size()) {
        io_request* const request = queue.take(timeout_ms);
        if (request == &sending) continue;
        if (request == &quiet_receive) {
            before_the_other = returned;
            continue;
        }
        ASSERT_EQ(request, &receiving[returned++]);
        if (started < sent.size()) receive_next();
    }
    EXPECT_EQ(quiet_receive.bytes, 1);
    EXPECT_LT(before_the_other, sent.size() / 2);
    EXPECT_EQ(sent, received);
}

TEST_F(completion_queue_test, reports_end_of_stream_also_after_a_short_receive) {
    for (const bool wait_for_both : {false, true}) {
        loopback::connection pair;
        char text[100];
        io_request sent, received;
        ASSERT_TRUE(queue.receive(pair.near.get(), received, text, sizeof text));
        ASSERT_TRUE(queue.send(pair.far.get(), sent, "bye", 3));
        expect(sent, no_error, 3);
        if (wait_for_both) pair.far.reset();
        expect(received, no_error, 3);
        pair.far.reset();
        for (int i = 0; i < 2; ++i) {
            ASSERT_TRUE(queue.receive(pair.near.get(), received, text, sizeof text));
            expect(received, no_error, 0);
        }
    }
}

TEST_F(completion_queue_test, completes_a_send_when_all_is_sent) {
    loopback::connection pair;
    std::vector<char> sent(16 << 20), received(sent.size());
    std::iota(sent.begin(), sent.end(), 0);
    io_request sending, receiving;
    ASSERT_TRUE(queue.send(pair.near.get(), sending, sent.data(), sent.size()));
    EXPECT_EQ(queue.take(0), nullptr);
    bool all_taken = false;
    for (std::size_t moved = 0; moved < received.size(); moved += receiving.bytes) {
        ASSERT_TRUE(
            queue.receive(pair.far.get(), receiving, received.data() + moved, received.size() - moved));
        io_request* done = queue.take(timeout_ms);
        if (done == &sending) {
            all_taken = true;
            done = queue.take(timeout_ms);
        }
        ASSERT_EQ(done, &receiving);
        ASSERT_EQ(receiving.error, no_error);
    }
    if (!all_taken) expect(sending, no_error, sent.size());
    EXPECT_EQ(sent, received);
}

TEST_F(completion_queue_test, closing_ends_what_waits_and_frees_its_memory) {
    loopback::connection pair;
    std::vector<char> much(16 << 20);
    auto memory = std::make_unique<char[]>(100);
    io_request receiving, sending;
    ASSERT_TRUE(queue.receive(pair.near.get(), receiving, memory.get(), 100));
    ASSERT_TRUE(queue.send(pair.near.get(), sending, much.data(), much.size()));
    const handle closed = pair.near.get();
    pair.near.reset();
    memory.reset();
    expect(receiving, operation_aborted, 0);
    ASSERT_EQ(queue.take(timeout_ms), &sending);
    EXPECT_EQ(sending.error, operation_aborted);
    EXPECT_FALSE(queue.receive(closed, receiving, much.data(), 1));
    EXPECT_EQ(last_error(), invalid_handle);
    EXPECT_EQ(queue.take(0), nullptr);
}

TEST_F(completion_queue_test, cancelling_ends_what_waits_and_the_socket_goes_on) {
    loopback::connection pair;
    char letter = 0;
    io_request first, second, sent;
    ASSERT_TRUE(queue.receive(pair.near.get(), first, &letter, 1));
    ASSERT_TRUE(queue.receive(pair.near.get(), second, &letter, 1));
    ASSERT_TRUE(queue.cancel(pair.near.get()));
    expect(first, operation_aborted, 0);
    expect(second, operation_aborted, 0);
    ASSERT_TRUE(queue.receive(pair.near.get(), first, &letter, 1));
    ASSERT_TRUE(queue.send(pair.far.get(), sent, "x", 1));
    expect(sent, no_error, 1);
    expect(first, no_error, 1);
    EXPECT_EQ(letter, 'x');
}

TEST_F(completion_queue_test, accepts_with_both_addresses) {
    loopback::listener server;
    std::vector<io_request> accepts(3);
    for (io_request& accept : accepts) ASSERT_TRUE(queue.accept(server.socket.get(), accept));
    for (io_request& accept : accepts) {
        const unique_handle client = loopback::connect_to(server.place);
        expect(accept, no_error, 0);
        EXPECT_EQ(accept.accepted.local, server.place);
        EXPECT_EQ(accept.accepted.peer, local_endpoint(client.get()));
        EXPECT_EQ(peer_endpoint(accept.accepted.socket.get()), local_endpoint(client.get()));
    }
    ASSERT_TRUE(queue.accept(server.socket.get(), accepts[0]));
    server.socket.reset();
    expect(accepts[0], operation_aborted, 0);
    EXPECT_FALSE(accepts[0].accepted.socket);
}

TEST_F(completion_queue_test, transfers_datagrams_with_their_peers) {
    loopback::datagram_socket one, other;
    char memory[10];
    io_request sending, receiving;
    sending.peer = other.place;
    ASSERT_TRUE(queue.receive_from(other.socket.get(), receiving, memory, sizeof memory));
    ASSERT_TRUE(queue.send_to(one.socket.get(), sending, "hello", 5));
    expect(sending, no_error, 5);
    expect(receiving, no_error, 5);
    EXPECT_EQ(receiving.peer, one.place);

    ASSERT_TRUE(queue.receive_from(other.socket.get(), receiving, memory, sizeof memory));
    ASSERT_TRUE(queue.send_to(one.socket.get(), sending, "much more than ten", 18));
    expect(sending, no_error, 18);
    expect(receiving, socket_message_too_long, 10);
}

TEST_F(completion_queue_test, an_undeliverable_datagram_disturbs_no_receive) {
    loopback::datagram_socket one, other;
    const endpoint gone = loopback::datagram_socket().place;
    char memory[10];
    io_request sending, receiving;
    for (const endpoint to : {gone, one.place}) {
        sending.peer = to;
        ASSERT_TRUE(queue.send_to(one.socket.get(), sending, "x", 1));
        expect(sending, no_error, 1);
    }
    ASSERT_TRUE(queue.receive_from(one.socket.get(), receiving, memory, sizeof memory));
    expect(receiving, no_error, 1);
}

TEST_F(completion_queue_test, refuses_at_once_what_cannot_start) {
    const unique_handle fresh = create_tcp_socket();
    const loopback::datagram_socket datagrams;
    const unique_handle event = create_event(reset::manual);
    io_request request;
    char letter;
    EXPECT_FALSE(queue.receive(fresh.get(), request, &letter, 1));
    EXPECT_EQ(last_error(), socket_not_connected);
    EXPECT_FALSE(queue.send(fresh.get(), request, "x", 1));
    EXPECT_EQ(last_error(), socket_not_connected);
    EXPECT_FALSE(queue.accept(fresh.get(), request));
    EXPECT_EQ(last_error(), socket_invalid_argument);
    EXPECT_FALSE(queue.send(datagrams.socket.get(), request, "x", 1));
    EXPECT_EQ(last_error(), socket_not_connected);
    EXPECT_FALSE(queue.read(event.get(), request, 0, &letter, 1));
    EXPECT_EQ(last_error(), invalid_handle);
    EXPECT_EQ(queue.take(0), nullptr);
}

TEST_F(completion_queue_test, completes_each_request_once_while_sockets_are_closed_and_cancelled) {
    struct two_way {
        loopback::connection pair;
        io_request receiving[3], sending[3];
        char memory[64];
    };
    std::vector<two_way> sockets(50);
    std::atomic<int> started = 0;
    std::atomic<bool> done = false;
    std::map<io_request*, int> completed;
    int returned = 0;
    std::thread consumer([&] {
        while (!done || returned < started) {
            const bool all_started = done;
            io_request* const request = queue.take(all_started ? timeout_ms : 10);
            if (!request && all_started) break; // one was lost
            if (!request) continue;
            ++returned;
            ++completed[request];
        }
    });
    std::vector<std::jthread> users;
    for (int user = 0; user < 4; ++user)
        users.emplace_back([&, user] {
            for (std::size_t i = user; i < sockets.size(); i += 4) {
                two_way& it = sockets[i];
                for (int k = 0; k < 3; ++k) {
                    started += queue.receive(it.pair.near.get(), it.receiving[k], it.memory, 16);
                    started += queue.send(it.pair.far.get(), it.sending[k], "0123456789abcdef", 16);
                }
                if (i % 3 == 0) queue.cancel(it.pair.near.get());
                it.pair.near.reset();
            }
        });
    users.clear();
    done = true;
    consumer.join();
    EXPECT_EQ(started, 300);
    EXPECT_EQ(returned, 300);
    for (const auto& [request, times] : completed) EXPECT_EQ(times, 1);
}

TEST_F(completion_queue_test, a_socket_outlives_its_queue) {
    loopback::connection pair;
    char letter = 0;
    auto lost = std::make_unique<io_request>();
    {
        completion_queue first;
        ASSERT_TRUE(first.receive(pair.near.get(), *lost, &letter, 1));
        io_request request;
        EXPECT_FALSE(queue.receive(pair.near.get(), request, &letter, 1));
        EXPECT_EQ(last_error(), invalid_parameter);
    }
    lost.reset();
    io_request receiving, sending;
    ASSERT_TRUE(queue.receive(pair.near.get(), receiving, &letter, 1));
    ASSERT_TRUE(queue.send(pair.far.get(), sending, "x", 1));
    expect(sending, no_error, 1);
    expect(receiving, no_error, 1);
}

} // namespace
