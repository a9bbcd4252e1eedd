/*
 * Checks how a frame rations its connects against real sockets on the loopback addresses. One
 * limit holds for connects being attempted and another for connections; what exceeds them waits
 * and starts when a slot becomes free. The tests start connects on the frame thread, wait for
 * their operations on their own thread, and compare the frame's counters with what the kernel
 * shows. Silent listeners keep attempts pending for as long as a test needs. The last tests let
 * one name stand for several addresses, some of which refuse or stay silent.
 */
#include "framework/own_names.h"
#include "framework/plain_peer.h"
#include "framework/request.h"
#include "interfaces/frame/asyn_tcp_socket.h"
#include "platform/error.h"
#include "platform/threads/wait.h"

#include <deque>
#include <filesystem>
#include <netinet/tcp.h>
#include <poll.h>

namespace framework {
namespace {

using testing::ElementsAre;

// Returns the number of descriptors or threads of this process.
std::size_t count_of(const char* folder) {
    // For the descriptor folder the iterator's own descriptor is counted too. It is there in every
    // count, so comparisons hold.
    return std::distance(std::filesystem::directory_iterator(folder), {});
}

// Retries, because an exiting thread, or an event that is still being waited for, disappears a moment later.
void expect_at_most(std::size_t count, const char* folder) {
    // Gives up after 20,000 pauses of a millisecond, about 20 seconds, and lets the check below
    // report the number.
    for (int i = 0; i < 20'000 && count_of(folder) > count; ++i) platform::sleep(1);
    EXPECT_LE(count_of(folder), count);
}

// Returns the number of this process's sockets in SYN_SENT. The kernel's table of all sockets is unreliable
// for this: it repeats entries while others are created and closed.
std::size_t half_open() {
    return std::ranges::count_if(std::filesystem::directory_iterator("/proc/self/fd"), [](const auto& entry) {
        const int descriptor = std::stoi(entry.path().filename());
        // For a descriptor that is not a TCP socket the call fails and leaves this zeroed, which
        // does not equal TCP_SYN_SENT.
        tcp_info info{};
        socklen_t length = sizeof info;
        ::getsockopt(descriptor, IPPROTO_TCP, TCP_INFO, &info, &length);
        return info.tcpi_state == TCP_SYN_SENT;
    });
}

// A listener whose backlog is full, so that connects to it get no answer.
class silent_listener {
public:
    silent_listener() {
        const sockaddr_in place{
            .sin_family = AF_INET, .sin_port = htons(port()), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        // Even with a backlog of 0 Linux queues one connection. This one takes that place and is
        // never accepted, so later attempts are dropped without a refusal.
        EXPECT_EQ(::connect(backlog_filler_.get(), reinterpret_cast<const sockaddr*>(&place), sizeof place),
                  0);
        // Waits without a time limit until the connection has reached the queue; before that, a
        // test's own connect could still take the place.
        pollfd arrived{.fd = listener_.get(), .events = POLLIN, .revents = 0};
        EXPECT_EQ(::poll(&arrived, 1, -1), 1);
    }

    std::uint16_t port() const { return listener_.port(); }

private:
    plain_listener listener_{"127.0.0.1", 0, 0};
    plain_socket backlog_filler_{::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
};

// A client's socket with the operation of its connect.
struct connecting {
    // The socket is created on the frame thread, while the connect waits for a separate call, so
    // tests can prepare many and start them together.
    explicit connecting(started_frame& frame) : operation(frame) {
        frame.run([&] { frame.frame->CreateTcpSocket(socket.out()); });
    }
    // On the frame thread.
    void start(const std::string& host, std::uint16_t port, std::int32_t priority = 0) {
        EXPECT_EQ(socket->Connect(operation.get(), host.size(), host.data(), port, priority), S_OK);
    }

    com_ptr<IAsynTcpSocket> socket;
    request operation;
};

class connects : public testing::Test {
protected:
    using getter = HRESULT (IAsynFrame::*)(std::uint32_t*);

    std::uint32_t ask(getter count) {
        std::uint32_t answer = 0;
        EXPECT_EQ((started.frame.get()->*count)(&answer), S_OK);
        return answer;
    }

    started_frame started;
};

TEST_F(connects, have_limits_that_leave_something_to_others) {
    EXPECT_EQ(ask(&IAsynFrame::GetMaxSynCount), 58u);
    EXPECT_EQ(ask(&IAsynFrame::GetMaxConnection), 1000u);
    // The limit is two less than wanted, but at least 1: 4 gives 2, while 3 and 2 give 1. High
    // values are cut, so 500 gives 254.
    for (const auto& [wanted, limit] : {std::pair(1u, 1u), {2u, 1u}, {3u, 1u}, {4u, 2u}, {500u, 254u}}) {
        EXPECT_EQ(started.frame->SetMaxSynCount(wanted), S_OK);
        EXPECT_EQ(ask(&IAsynFrame::GetMaxSynCount), limit);
    }
    // Accepted, but the limit stays at 1000.
    EXPECT_EQ(started.frame->SetMaxConnection(5000), S_OK);
    EXPECT_EQ(ask(&IAsynFrame::GetMaxConnection), 1000u);
    EXPECT_EQ(started.frame->SetMaxSynCount(0), E_INVALIDARG);
    EXPECT_EQ(started.frame->SetMaxConnection(0), E_INVALIDARG);
    EXPECT_EQ(started.frame->GetSynCount(nullptr), E_INVALIDARG);
}

TEST_F(connects, wait_for_a_slot_and_start_by_priority) {
    const silent_listener nobody;
    const plain_listener server;
    // Leaves a single slot, which the connect to the silent listener holds until it is closed.
    started.frame->SetMaxSynCount(1);
    connecting silent(started), late(started), wanted(started), last(started);
    started.run([&] {
        silent.start("127.0.0.1", nobody.port());
        late.start("127.0.0.1", server.port());
        wanted.start("127.0.0.1.", server.port(), 100); // a trailing dot is ignored
        last.start("127.0.0.1", server.port());
    });
    // One attempt has reached the network, while the frame's count of 4 includes the three that
    // wait. These do not count as connections yet.
    EXPECT_EQ(half_open(), 1u);
    EXPECT_EQ(ask(&IAsynFrame::GetSynCount), 4u);
    EXPECT_EQ(ask(&IAsynFrame::GetConnectionCount), 1u);

    // Frees the slot; the pending operation ends as aborted.
    started.run([&] { silent.socket->Close(); });
    EXPECT_EQ(silent.operation.wait(), (outcome{platform::operation_aborted, 0}));
    std::uint16_t ports[3];
    // Waiting in this order does not prove that they connected in it, so the local ports are
    // collected for a comparison with the server's queue.
    for (connecting* const next : {&wanted, &late, &last}) EXPECT_EQ(next->operation.wait(), (outcome{0, 0}));
    started.run([&] {
        std::uint32_t address;
        wanted.socket->GetLocalAddress(&address, &ports[0]);
        late.socket->GetLocalAddress(&address, &ports[1]);
        last.socket->GetLocalAddress(&address, &ports[2]);
    });
    // The server accepts in the order in which the connections were made: first the one with
    // priority 100, then the two with equal priority as they were started.
    for (const std::uint16_t port : ports) { // in order of arrival
        sockaddr_in peer;
        socklen_t length = sizeof peer;
        const plain_socket accepted(::accept(server.get(), reinterpret_cast<sockaddr*>(&peer), &length));
        EXPECT_EQ(ntohs(peer.sin_port), port);
    }
    EXPECT_EQ(ask(&IAsynFrame::GetSynCount), 0u);
    EXPECT_EQ(ask(&IAsynFrame::GetConnectionCount), 3u);
}

TEST_F(connects, begin_when_a_connected_socket_makes_room) {
    const plain_listener listener;
    // With room for one connection, the others must wait although the limit on attempts would let
    // them start.
    started.frame->SetMaxConnection(1);
    connecting first(started), given_up(started), second(started), third(started);
    started.run([&] {
        for (connecting* const each : {&first, &given_up, &second, &third})
            each->start("127.0.0.1", listener.port());
    });
    EXPECT_EQ(first.operation.wait(), (outcome{0, 0}));
    started.run([&] { given_up.socket->Close(); }); // while it waits
    EXPECT_EQ(given_up.operation.wait(), (outcome{platform::operation_aborted, 0}));
    // The second and the third still wait; the connected one and the one given up no longer count.
    EXPECT_EQ(ask(&IAsynFrame::GetSynCount), 2u);
    started.run([&] { first.socket->Close(); });
    EXPECT_EQ(second.operation.wait(), (outcome{0, 0}));
    // Releasing the last reference without Close, and off the frame thread, must make room as
    // well.
    second.socket = nullptr; // on this thread
    EXPECT_EQ(third.operation.wait(), (outcome{0, 0}));
}

TEST_F(connects, are_never_more_than_allowed_at_a_time) {
    const silent_listener nobody;
    std::deque<connecting> all;
    // A deque never moves its elements as it grows, so each operation stays where it was created.
    for (int i = 0; i < 100; ++i) all.emplace_back(started);
    started.run([&] {
        for (connecting& each : all) each.start("127.0.0.1", nobody.port());
    });
    EXPECT_EQ(half_open(), 58u);
    // Two less than 72 are allowed, so 12 more attempts begin beside the 58.
    started.frame->SetMaxSynCount(72);
    // Gives the frame a turn to start them before they are counted.
    started.run([] {});
    EXPECT_EQ(half_open(), 70u);
    // The frame stops with all of them pending.
}

class named_connects : public connects {
protected:
    const own_names names;
};

TEST_F(named_connects, fail_for_an_unknown_host) {
    connecting lost(started);
    started.run([&] { lost.start("nowhere.test", 80); });
    // Connect itself has returned S_OK; the failed lookup arrives as the result of the operation.
    EXPECT_EQ(lost.operation.wait(), (outcome{platform::host_not_found, 0}));
}

TEST_F(named_connects, reach_another_address_long_before_a_silent_one_is_given_up) {
    const silent_listener nobody;
    // On the same port as the silent listener, because a connect names one port for all addresses
    // of its host.
    const plain_listener server("127.1.0.5", nobody.port());
    platform::replace_host_lookup(
        [](const std::string&) { return std::vector<std::string>{"127.0.0.1", "127.1.0.5"}; });
    connecting silent(started), named(started);
    started.run([&] {
        silent.start("127.0.0.1", nobody.port()); // has no other address, and waits as long as usual
        named.start("two.test", nobody.port());
    });
    EXPECT_EQ(named.operation.wait(), (outcome{0, 0}));
    started.run([&] { silent.socket->Close(); });
    // Aborted, and not failed by a timeout: the connect to the silent address was still pending
    // when the other had succeeded.
    EXPECT_EQ(silent.operation.wait(), (outcome{platform::operation_aborted, 0}));
}

TEST_F(named_connects, all_end_when_every_second_address_refuses) {
    // Nothing listens on the first and third address, so these refuse at once. The backlogs are
    // large because this test never accepts, and 2000 connections may gather in them.
    const plain_listener second("127.1.0.2", 0, 4000), fourth("127.1.0.4", second.port(), 4000);
    platform::replace_host_lookup([](const std::string&) {
        return std::vector<std::string>{"127.1.0.1", "127.1.0.2", "127.1.0.3", "127.1.0.4"};
    });
    started.frame->SetMaxConnection(100);
    {
        // Warm-up: creates the long-lived threads and descriptors. The other port's addresses stay unknown.
        const plain_listener other("127.1.0.1");
        connecting first(started);
        started.run([&] { first.start("four.test", other.port()); });
        EXPECT_EQ(first.operation.wait(), (outcome{0, 0}));
    }
    // Lets the frame finish with the closed warm-up socket, so that it is not part of the counts
    // below.
    started.run([] {});
    const std::size_t open_before = count_of("/proc/self/fd");
    const std::size_t threads_before = count_of("/proc/self/task");

    std::deque<connecting> all;
    for (int i = 0; i < 2000; ++i) all.emplace_back(started);
    started.run([&] {
        for (connecting& each : all) each.start("four.test", second.port());
    });
    // With 100 connections allowed, the 101st could not connect if the earlier sockets were kept.
    // Waiting in the order of starting matters for the same reason.
    for (connecting& each : all) { // a closed socket makes room for the next one
        EXPECT_EQ(each.operation.wait(), (outcome{0, 0}));
        EXPECT_LE(ask(&IAsynFrame::GetConnectionCount), 100u);
        each.socket = nullptr;
    }
    started.run([] {});
    EXPECT_EQ(ask(&IAsynFrame::GetSynCount), 0u);
    EXPECT_EQ(ask(&IAsynFrame::GetConnectionCount), 0u);
    // Upper bounds, since the warm-up may leave things behind that disappear later. More than
    // before would mean that attempts at refused addresses leave descriptors or threads open.
    expect_at_most(open_before, "/proc/self/fd");
    expect_at_most(threads_before, "/proc/self/task");
}

} // namespace
} // namespace framework
