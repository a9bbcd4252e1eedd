// An echo server over loopback: on the completion queue, on a bare epoll loop, and on libuv.
//
// Compare medians of interleaved runs:
//   build/release/bin/bench_queue_echo --benchmark_repetitions=15
//       --benchmark_enable_random_interleaving=true --benchmark_report_aggregates_only=true
#include "platform/queue/completion_queue.h"
#include "platform/threads/wait.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <benchmark/benchmark.h>
#include <ctime>
#include <latch>
#include <netinet/in.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <uv.h>
#include <vector>

namespace {

// Each round starts a server on a free port, lets the client threads connect, accepts all
// connections and then echoes until the clients have closed them. The three servers offer the same
// port(), accept_all() and serve(), which echo() calls in this order on its own thread. The
// clients draw on one budget of messages; when it is spent they close their sockets, and that is
// what ends serve(). No server resizes its vector of connections, since pending requests, epoll
// events and libuv handles point into it.
constexpr std::size_t message_size = 64;
using message = std::array<char, message_size>;
using memory = std::array<char, 4096>; // a server's receive buffer

// Binds to port 0, for which the system picks a free port, and reads the choice back into the
// argument. The clients connect before accept_all() runs, so the backlog of 1024 has to hold up to
// 1000 waiting connections.
int listen_on_loopback(std::uint16_t& port) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    bind(listener, reinterpret_cast<sockaddr*>(&address), length);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    listen(listener, 1024);
    port = ntohs(address.sin_port);
    return listener;
}

// The same load for every server: each connection has one message in flight, and sends the next after the
// reply. It uses several threads, so that the server is the bottleneck.
class clients {
public:
    // Splits the connections as evenly as it can: 100 over three threads gives 34, 33 and 33. A
    // single connection gets a single thread.
    clients(std::uint16_t port, int connections)
        : remaining_(messages), all_connected_(threads(connections)) {
        const int count = threads(connections);
        for (int i = 0; i < count; ++i)
            threads_.emplace_back([=, this] { run(port, connections / count + (i < connections % count)); });
    }

    // The total for all connections together, so the work is the same whether there is one or a
    // thousand.
    static constexpr int messages = 30'000;

private:
    static int threads(int connections) { return std::min(connections, 3); }

    void run(std::uint16_t port, int connections) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        address.sin_port = htons(port);
        const int poll = epoll_create1(0);
        std::vector<int> sockets;
        for (int i = 0; i < connections; ++i) {
            const int one = socket(AF_INET, SOCK_STREAM, 0);
            if (connect(one, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) std::abort();
            epoll_event event{.events = EPOLLIN, .data = {.fd = one}};
            epoll_ctl(poll, EPOLL_CTL_ADD, one, &event);
            sockets.push_back(one);
        }
        // No thread sends before the sockets of all threads are connected.
        all_connected_.arrive_and_wait();
        message text{};
        // The number of this thread's sockets that still wait for a reply.
        int in_flight = 0;
        for (const int one : sockets) in_flight += next(one, text);
        while (in_flight) {
            std::array<epoll_event, 64> events;
            const int count = epoll_wait(poll, events.data(), events.size(), -1);
            for (int i = 0; i < count; ++i) {
                // Expects the whole reply in one piece; a shorter one, an error or a closed
                // connection ends the program.
                if (recv(events[i].data.fd, text.data(), text.size(), 0) != message_size) std::abort();
                // The budget is spent, so this socket stays idle. The loop ends when the last one
                // does.
                if (!next(events[i].data.fd, text)) --in_flight;
            }
        }
        // The server receives the end of the stream from this, and counts the connection as
        // closed.
        for (const int one : sockets) close(one);
        close(poll);
    }

    // Takes one message from the budget and sends it. fetch_sub returns the value before the
    // subtraction, so the calls that see 30,000 down to 1 send, and later ones get false while the
    // counter goes below zero. Relaxed order is enough, as the counter guards no other data.
    bool next(int socket, const message& text) {
        return remaining_.fetch_sub(1, std::memory_order_relaxed) > 0 &&
               send(socket, text.data(), text.size(), 0) == message_size;
    }

    std::atomic<int> remaining_;
    std::latch all_connected_;
    // Declared last, so that it is destroyed first: the threads are joined while the counter and
    // the latch still exist.
    std::vector<std::jthread> threads_;
};

struct queue_server {
    // Is itself the request, so a completion from the queue leads back to its connection by a
    // cast. It has one operation pending at a time, because the request and the buffer serve both
    // directions.
    struct connection : platform::io_request {
        platform::unique_handle socket;
        memory text;
        // Tells which operation a completion belongs to.
        bool sending = false;
    };

    platform::completion_queue queue;
    platform::unique_handle listener = platform::create_tcp_socket();
    std::vector<connection> connections;

    explicit queue_server(int count) : connections(count) {
        platform::bind(listener.get(), {htonl(INADDR_LOOPBACK), 0});
        platform::listen(listener.get(), 1024);
    }
    std::uint16_t port() const { return platform::local_endpoint(listener.get())->port; }

    void accept_all() {
        for (connection& one : connections) {
            queue.accept(listener.get(), one);
            // No receive has been started yet, so this can only be the accept from the line above.
            queue.take(platform::infinite);
            one.socket = std::move(one.accepted.socket);
        }
    }
    void serve() {
        for (connection& one : connections) receive(one);
        for (std::size_t open = connections.size(); open > 0;) {
            auto& one = static_cast<connection&>(*queue.take(platform::infinite));
            if (one.sending) {
                // The echo has gone out, and the buffer is free for the next message.
                receive(one);
            } else if (one.bytes > 0) {
                send(one);
            } else {
                // A receive of zero bytes means that the client has closed its end.
                one.socket.reset();
                --open;
            }
        }
    }
    void receive(connection& one) {
        one.sending = false;
        queue.receive(one.socket.get(), one, one.text.data(), one.text.size());
    }
    void send(connection& one) {
        one.sending = true;
        queue.send(one.socket.get(), one, one.text.data(), one.bytes);
    }
};

struct epoll_server {
    struct connection {
        int socket;
        memory text;
    };

    // Has to stand before listener, whose initializer writes the port here. Initialized after it,
    // the zero would overwrite the port.
    std::uint16_t port_ = 0;
    int listener = listen_on_loopback(port_);
    int poll = epoll_create1(0);
    std::vector<connection> connections;

    explicit epoll_server(int count) : connections(count) {}
    ~epoll_server() {
        close(listener);
        close(poll);
    }
    std::uint16_t port() const { return port_; }

    void accept_all() {
        for (connection& one : connections) {
            // The listener blocks, so this waits for a client; the accepted socket doesn't block.
            one.socket = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK);
            epoll_event event{.events = EPOLLIN, .data = {.ptr = &one}};
            epoll_ctl(poll, EPOLL_CTL_ADD, one.socket, &event);
        }
    }
    void serve() {
        for (std::size_t open = connections.size(); open > 0;) {
            std::array<epoll_event, 64> events;
            const int ready = epoll_wait(poll, events.data(), events.size(), -1);
            for (int i = 0; i < ready; ++i) {
                auto& one = *static_cast<connection*>(events[i].data.ptr);
                // One call is enough: epoll is level-triggered here and reports the socket again
                // if anything is left.
                const ssize_t bytes = recv(one.socket, one.text.data(), one.text.size(), 0);
                if (bytes > 0) {
                    // Doesn't wait until the socket is writable, as a client has only one message
                    // of 64 bytes in flight. MSG_NOSIGNAL turns a broken connection into an error
                    // instead of SIGPIPE.
                    send(one.socket, one.text.data(), bytes, MSG_NOSIGNAL);
                } else {
                    // Also takes the socket out of the epoll set, as no other descriptor refers to
                    // it.
                    close(one.socket);
                    --open;
                }
            }
        }
    }
};

struct uv_server {
    struct connection {
        uv_tcp_t socket;
        uv_write_t writing;
        memory text;
    };

    uv_loop_t loop;
    uv_tcp_t listener;
    std::vector<connection> connections;
    std::size_t accepted = 0;

    explicit uv_server(int count) : connections(count) {
        uv_loop_init(&loop);
        uv_tcp_init(&loop, &listener);
        listener.data = this;
        sockaddr_in address;
        uv_ip4_addr("127.0.0.1", 0, &address);
        uv_tcp_bind(&listener, reinterpret_cast<sockaddr*>(&address), 0);
        uv_listen(reinterpret_cast<uv_stream_t*>(&listener), 1024,
                  [](uv_stream_t* stream, int) { static_cast<uv_server*>(stream->data)->accept_one(); });
    }
    // A loop can be closed only when its handles are; serve() returns after that.
    ~uv_server() { uv_loop_close(&loop); }

    std::uint16_t port() const {
        sockaddr_in address;
        int length = sizeof address;
        uv_tcp_getsockname(&listener, reinterpret_cast<sockaddr*>(&address), &length);
        return ntohs(address.sin_port);
    }
    void accept_one() {
        connection& one = connections[accepted++];
        uv_tcp_init(&loop, &one.socket);
        one.socket.data = &one;
        uv_accept(reinterpret_cast<uv_stream_t*>(&listener), reinterpret_cast<uv_stream_t*>(&one.socket));
        // Makes uv_run in accept_all() return, which the listening handle would otherwise prevent.
        if (accepted == connections.size()) uv_stop(&loop);
    }
    void accept_all() {
        uv_run(&loop, UV_RUN_DEFAULT);
        // An open listener would keep the loop in serve() running forever. The close itself
        // completes in that loop.
        uv_close(reinterpret_cast<uv_handle_t*>(&listener), nullptr);
    }
    void serve() {
        // Gives libuv the connection's own buffer and ignores the suggested size.
        const auto provide = [](uv_handle_t* handle, std::size_t, uv_buf_t* buffer) {
            memory& text = static_cast<connection*>(handle->data)->text;
            *buffer = uv_buf_init(text.data(), text.size());
        };
        const auto received = [](uv_stream_t* stream, ssize_t bytes, const uv_buf_t* buffer) {
            auto& one = *static_cast<connection*>(stream->data);
            // The end of the stream arrives as a negative number too. When the last handle is
            // closed, uv_run has nothing left to wait for and returns.
            if (bytes < 0) return uv_close(reinterpret_cast<uv_handle_t*>(stream), nullptr);
            const uv_buf_t answer = uv_buf_init(buffer->base, bytes);
            // libuv copies the uv_buf_t but not the bytes, which stay in the connection. One write
            // request for each connection will do, because the client waits for the reply before
            // it sends again.
            uv_write(&one.writing, stream, &answer, 1, [](uv_write_t*, int) {});
        };
        for (connection& one : connections)
            uv_read_start(reinterpret_cast<uv_stream_t*>(&one.socket), provide, received);
        uv_run(&loop, UV_RUN_DEFAULT);
    }
};

double seconds(clockid_t clock) {
    timespec now;
    clock_gettime(clock, &now);
    return now.tv_sec + now.tv_nsec * 1e-9;
}

template <class Server>
void echo(benchmark::State& state) {
    const auto connections = static_cast<int>(state.range(0));
    double server_time = 0;
    for (auto _ : state) {
        Server server(connections);
        // Needs the server's port, so it comes second. It is also destroyed first, which joins the
        // client threads before the server goes.
        clients load(server.port(), connections);
        server.accept_all();
        // Connecting and accepting are left out of both times. The CPU clock is that of this
        // thread, so the clients' work doesn't count either.
        const double start = seconds(CLOCK_MONOTONIC), cpu_start = seconds(CLOCK_THREAD_CPUTIME_ID);
        server.serve();
        server_time += seconds(CLOCK_THREAD_CPUTIME_ID) - cpu_start;
        state.SetIterationTime(seconds(CLOCK_MONOTONIC) - start);
    }
    state.SetItemsProcessed(state.iterations() * clients::messages);
    // The server's CPU time per echo, in nanoseconds.
    state.counters["server_ns"] = server_time * 1e9 / (state.iterations() * clients::messages);
}

void connections(benchmark::internal::Benchmark* made) {
    made->Arg(1)->Arg(100)->Arg(1000)->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK(echo<queue_server>)->Apply(connections);
BENCHMARK(echo<epoll_server>)->Apply(connections);
BENCHMARK(echo<uv_server>)->Apply(connections);

} // namespace

BENCHMARK_MAIN();
