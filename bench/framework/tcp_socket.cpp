// The frame's TCP sockets beside libuv and a bare epoll loop: servers that echo small messages, or receive
// bulk data.
//
// Compare medians of interleaved runs; "cpu" is the serving thread's time:
//   build/release/bin/bench_tcp_socket --benchmark_repetitions=9
//       --benchmark_enable_random_interleaving=true --benchmark_report_aggregates_only=true
// "idle", the memory of a connection that waits for data, counts only in a process that runs nothing else:
//   build/release/bin/bench_tcp_socket '--benchmark_filter=echo<frame_server>/1000/'
#include "interfaces/frame/asyn_tcp_listener.h"
#include "interfaces/frame/asyn_tcp_socket.h"
#include "running_frame.h"
#include "spent_time.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <benchmark/benchmark.h>
#include <chrono>
#include <fstream>
#include <latch>
#include <memory>
#include <netinet/in.h>
#include <semaphore>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <uv.h>
#include <vector>

namespace {

constexpr int echo_size = 64;
// Shared by all connections of an iteration: with 1000 connections, each gets about 100 echoes.
constexpr int echoes = 100'000;
constexpr std::uint32_t buffer_size = 64 * 1024;
constexpr std::int64_t bulk_size = 2'000'000'000;

// The maximum number of consecutive reads from one busy connection, the same for every server.
constexpr int max_consecutive_reads = 32;

sockaddr_in loopback(std::uint16_t port) {
    return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
}

double resident_kilobytes() {
    long pages = 0;
    // The second field of statm is the number of resident pages; the first is read into the same
    // variable and overwritten. With pages of 4 KiB, 1000 pages give 4000.
    std::ifstream("/proc/self/statm") >> pages >> pages;
    return double(pages) * double(sysconf(_SC_PAGESIZE)) / 1024;
}

using buffer = std::unique_ptr<char[]>;

buffer make_buffer() {
    // Leaves the memory untouched. Clearing it would make every page resident and so raise the
    // idle memory of a connection.
    return std::make_unique_for_overwrite<char[]>(buffer_size);
}

// ---- The servers. Each accepts its connections one by one, and then serves them until all have ended. ----

class frame_server : platform::com_object<IAsynIoOperationEvents> {
public:
    // Works in two steps because Open2 reports its end through OnIoComplete. The wait between them
    // is outside run, since blocking the frame's thread would hold that completion back. Port 0
    // lets the system choose one, which the second step reads before it starts the first accept.
    frame_server(int count, bool echo) : connections_(count), echo_(echo) {
        AddRef(); // not on the heap, so Release must never delete it
        frame_.run([&] {
            frame_->CreateTcpListener2(listener_.out());
            frame_->CreateAsynIoOperation(this, accept_.out());
            accept_->SetOpParam(0);
            listener_->Open2(htonl(INADDR_LOOPBACK), 0, accept_.get());
        });
        opened_.wait();
        frame_.run([&] {
            // GetLocalAddress hands the address over as a string; only the port is wanted here, so
            // this setter drops it.
            struct : platform::com_object<IStringSetter> {
                HRESULT Set(std::uint32_t, const char*) override { return S_OK; }
            } address;
            address.AddRef();
            listener_->GetLocalAddress(&address, &port_);
            listener_->Accept(accept_.get());
        });
    }
    // Releases the sockets and operations on the frame's thread while the frame still runs.
    ~frame_server() override {
        frame_.run([&] {
            connections_.clear();
            listener_ = nullptr;
            accept_ = nullptr;
        });
    }

    std::uint16_t port() const { return port_; }
    // Returns when on_accept has set up one more connection and started its first read.
    void accept() { accepted_.acquire(); }
    // Reads the CPU clock on the frame's thread, before and after, because that thread does the
    // serving. ended_ opens only once, so a server can serve only once.
    double serve() {
        frame_.run([&] { cpu_ = thread_cpu_seconds(); });
        ended_.wait();
        frame_.run([&] { cpu_ = thread_cpu_seconds() - cpu_; });
        return cpu_;
    }

private:
    // Operations carry the address of their connection. The vector gets its full size in the
    // constructor and never grows, so these addresses stay valid.
    struct connection {
        com_ptr<IAsynTcpSocket> socket;
        com_ptr<IAsynIoOperation> operation;
        bool writing = false;
    };

    HRESULT OnIoComplete(IAsynIoOperation* operation) override {
        if (operation == accept_)
            on_accept();
        else
            on_transfer(operation);
        return S_OK;
    }
    void on_accept() {
        com_ptr<IUnknown> object;
        accept_->GetOpObject(object.out());
        // An empty object means that the listener has opened; an accepted connection brings its
        // socket here. That is why the object is cleared after each accept.
        if (!object) return opened_.count_down();
        connection& one = connections_[connected_];
        one.socket = object.as<IAsynTcpSocket>();
        accept_->SetOpObject(nullptr);
        frame_->CreateAsynIoOperation(this, one.operation.out());
        one.operation->SetOpParam(reinterpret_cast<std::intptr_t>(&one));
        // The buffer is allocated once and serves all reads and writes of this connection.
        one.operation->NewOpBuffer(buffer_size);
        one.operation->SetOpBufferRange(0, buffer_size);
        one.socket->Read(one.operation.get());
        // Asks for another connection only while some are still expected: after the hundredth of
        // 100 there is no further accept.
        if (++connected_ < connections_.size()) listener_->Accept(accept_.get());
        accepted_.release();
    }
    // Each connection has one operation, so it either reads or writes. An echo of 64 bytes goes
    // from a read to a write of the range 0 to 64, and then back to a read with the whole buffer.
    // Without echo, writing stays false and one read follows the other.
    void on_transfer(IAsynIoOperation* operation) {
        std::intptr_t param;
        std::uint32_t bytes;
        operation->GetOpParam(&param);
        operation->GetIoResult(nullptr, &bytes);
        connection& one = *reinterpret_cast<connection*>(param);
        if (bytes == 0) {
            one.socket->Close();
            // The clients begin, and so end, only after all connections have been accepted, so the
            // count can't reach 0 too early.
            if (--connected_ == 0) ended_.count_down();
        } else if (echo_ && !one.writing) {
            one.writing = true;
            operation->SetOpBufferRange(0, bytes);
            one.socket->Write(operation);
        } else {
            one.writing = false;
            operation->SetOpBufferRange(0, buffer_size);
            one.socket->Read(operation);
        }
    }

    // The first member, so that the frame outlives the listener, the operations and the
    // connections.
    const running_frame frame_;
    com_ptr<IAsynTcpListener2> listener_;
    com_ptr<IAsynIoOperation> accept_;
    std::vector<connection> connections_;
    std::size_t connected_ = 0;
    const bool echo_;
    std::uint16_t port_ = 0;
    double cpu_ = 0;
    std::latch opened_{1}, ended_{1};
    std::counting_semaphore<> accepted_{0};
};

class epoll_server {
public:
    epoll_server(int count, bool echo) : connections_(count), echo_(echo) {
        sockaddr_in address = loopback(0);
        socklen_t length = sizeof address;
        bind(listener_, reinterpret_cast<sockaddr*>(&address), length);
        // Port 0 was bound, so the port that the system chose has to be read back.
        getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &length);
        listen(listener_, 1024);
        port_ = ntohs(address.sin_port);
    }
    ~epoll_server() {
        close(listener_);
        close(poll_);
    }

    std::uint16_t port() const { return port_; }
    // Blocks until a client has connected, since the listener is a blocking socket. The accepted
    // socket is not, because the reads in serve go on until nothing is left.
    void accept() {
        connection& one = connections_[connected_++];
        one.socket = accept4(listener_, nullptr, nullptr, SOCK_NONBLOCK);
        one.memory = make_buffer();
        epoll_event event{.events = EPOLLIN, .data = {.ptr = &one}};
        epoll_ctl(poll_, EPOLL_CTL_ADD, one.socket, &event);
    }
    double serve() {
        const double before = thread_cpu_seconds();
        while (connected_ > 0) {
            std::array<epoll_event, 64> events;
            const int ready = epoll_wait(poll_, events.data(), events.size(), -1);
            for (int i = 0; i < ready; ++i) {
                connection& one = *static_cast<connection*>(events[i].data.ptr);
                ssize_t bytes;
                int row = 0;
                // A full buffer suggests that more data is waiting, so it reads again, up to 32
                // times or 2 MiB for one event. What remains is reported by the next epoll_wait,
                // as the events are level-triggered. An echo message never fills the buffer and
                // takes one read.
                do bytes = recv(one.socket, one.memory.get(), buffer_size, 0);
                while (bytes == buffer_size && ++row < max_consecutive_reads);
                // A result of -1, such as when a full read has just emptied the socket, matches
                // neither branch and leaves the connection open.
                if (bytes == 0)
                    close(one.socket), --connected_;
                else if (echo_ && bytes > 0)
                    send(one.socket, one.memory.get(), bytes, MSG_NOSIGNAL);
            }
        }
        return thread_cpu_seconds() - before;
    }

private:
    struct connection {
        int socket;
        buffer memory;
    };

    const int listener_ = socket(AF_INET, SOCK_STREAM, 0);
    const int poll_ = epoll_create1(0);
    std::vector<connection> connections_;
    std::size_t connected_ = 0;
    const bool echo_;
    std::uint16_t port_;
};

class uv_server {
public:
    // Accepting and serving share one loop on the caller's thread. The callbacks end each run with
    // uv_stop, since the listener alone would keep uv_run from returning.
    uv_server(int count, bool echo) : connections_(count), echo_(echo) {
        uv_loop_init(&loop_);
        uv_tcp_init(&loop_, &listener_);
        listener_.data = this;
        sockaddr_in address = loopback(0);
        int length = sizeof address;
        uv_tcp_bind(&listener_, reinterpret_cast<sockaddr*>(&address), 0);
        uv_listen(reinterpret_cast<uv_stream_t*>(&listener_), 1024,
                  [](uv_stream_t* it, int) { static_cast<uv_server*>(it->data)->on_connection(); });
        uv_tcp_getsockname(&listener_, reinterpret_cast<sockaddr*>(&address), &length);
        port_ = ntohs(address.sin_port);
    }
    ~uv_server() {
        uv_close(reinterpret_cast<uv_handle_t*>(&listener_), nullptr);
        // Runs the loop once more so that the closing of the listener and of the last connections
        // completes; uv_loop_close needs that.
        uv_run(&loop_, UV_RUN_DEFAULT);
        uv_loop_close(&loop_);
    }

    std::uint16_t port() const { return port_; }
    // Runs until on_connection stops the loop, which is after one connection.
    void accept() { uv_run(&loop_, UV_RUN_DEFAULT); }
    double serve() {
        const double before = thread_cpu_seconds();
        uv_run(&loop_, UV_RUN_DEFAULT);
        return thread_cpu_seconds() - before;
    }

private:
    struct connection {
        uv_tcp_t socket;
        // One request is enough, because a client sends its next message only after the echo of
        // the last one.
        uv_write_t writing;
        buffer memory;
        uv_server* server;
    };

    void on_connection() {
        connection& one = connections_[connected_++];
        one.server = this;
        one.memory = make_buffer();
        // The order matters: the handle must be initialized before uv_accept, and data must be set
        // before reading starts, as both callbacks use it.
        uv_tcp_init(&loop_, &one.socket);
        one.socket.data = &one;
        auto* const stream = reinterpret_cast<uv_stream_t*>(&one.socket);
        uv_accept(reinterpret_cast<uv_stream_t*>(&listener_), stream);
        uv_read_start(
            stream,
            [](uv_handle_t* it, std::size_t, uv_buf_t* buffer) {
                *buffer = uv_buf_init(static_cast<connection*>(it->data)->memory.get(), buffer_size);
            },
            [](uv_stream_t* it, ssize_t bytes, const uv_buf_t*) {
                connection& one = *static_cast<connection*>(it->data);
                one.server->received(one, bytes);
            });
        // Ends the run that accept is waiting in; the loop goes on in the next call of uv_run.
        uv_stop(&loop_);
    }
    void received(connection& one, ssize_t bytes) {
        // A negative count is the end of the stream or an error; either way the connection is
        // over.
        if (bytes < 0) {
            uv_close(reinterpret_cast<uv_handle_t*>(&one.socket), nullptr);
            if (--connected_ == 0) uv_stop(&loop_);
        } else if (echo_) {
            // libuv copies this descriptor, so it may be local, but the memory it points to must
            // last until the write is done. It does, as it belongs to the connection.
            const uv_buf_t text = uv_buf_init(one.memory.get(), static_cast<unsigned>(bytes));
            uv_write(&one.writing, reinterpret_cast<uv_stream_t*>(&one.socket), &text, 1, nullptr);
        }
    }

    uv_loop_t loop_;
    uv_tcp_t listener_;
    std::vector<connection> connections_;
    std::size_t connected_ = 0;
    const bool echo_;
    std::uint16_t port_;
};

// ---- The load: the same for every server, from enough threads to make the server the bottleneck. ----

class clients {
public:
    // left_ counts messages when echoing and bytes otherwise.
    explicit clients(bool echo) : echo_(echo), left_(echo ? echoes : bulk_size) {}

    void connect(std::uint16_t port) {
        const int made = socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in address = loopback(port);
        if (::connect(made, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) std::abort();
        // Deals the connections out in turn: 100 of them give the three threads 34, 33 and 33.
        sockets_[connected_++ % sockets_.size()].push_back(made);
    }

    void start() {
        // Starts no thread without sockets: a single connection has one thread.
        for (std::size_t i = 0; i < std::min(connected_, sockets_.size()); ++i)
            threads_.emplace_back([this, &sockets = sockets_[i]] {
                // Closing the sockets afterwards is what tells the server that the load is over,
                // and lets its serve return.
                echo_ ? exchange(sockets) : pour(sockets);
                for (const int one : sockets) close(one);
            });
    }

private:
    // Keeps one message in flight on each connection.
    void exchange(const std::vector<int>& sockets) {
        const int poll = epoll_create1(0);
        std::array<char, echo_size> text{};
        // Claims one message from the count that all threads share, and sends it only if the old
        // value was above 0. If two threads meet at 1, one gets 1 and sends, and the other gets 0
        // and doesn't. The count may thus fall below 0, which is why it is signed.
        const auto next = [&](int socket) {
            return left_.fetch_sub(1) > 0 && send(socket, text.data(), text.size(), 0) == echo_size;
        };
        int in_flight = 0;
        for (const int one : sockets) {
            epoll_event event{.events = EPOLLIN, .data = {.fd = one}};
            epoll_ctl(poll, EPOLL_CTL_ADD, one, &event);
            in_flight += next(one);
        }
        // in_flight is the number of sockets that await an echo. The loop ends when it is 0, so no
        // socket is closed with an echo outstanding.
        while (in_flight) {
            std::array<epoll_event, 64> events;
            const int ready = epoll_wait(poll, events.data(), events.size(), -1);
            for (int i = 0; i < ready; ++i) {
                if (recv(events[i].data.fd, text.data(), text.size(), 0) != echo_size) std::abort();
                // The echo allows the next message on the same socket; when none is left to claim,
                // that socket is done.
                if (!next(events[i].data.fd)) --in_flight;
            }
        }
        close(poll);
    }

    // Sends as fast as the connections accept data.
    void pour(const std::vector<int>& sockets) {
        const int poll = epoll_create1(0);
        for (const int one : sockets) {
            epoll_event event{.events = EPOLLOUT, .data = {.fd = one}};
            epoll_ctl(poll, EPOLL_CTL_ADD, one, &event);
        }
        // More than a send may take at once; only the bytes that it accepted are subtracted.
        const std::vector<char> much(256 * 1024);
        while (left_ > 0) {
            std::array<epoll_event, 64> events;
            const int ready = epoll_wait(poll, events.data(), events.size(), -1);
            // The count is checked before each send but shared by the threads, so together they
            // may send slightly more than bulk_size.
            for (int i = 0; i < ready && left_ > 0; ++i)
                left_ -= send(events[i].data.fd, much.data(), much.size(), MSG_DONTWAIT);
        }
        close(poll);
    }

    const bool echo_;
    std::array<std::vector<int>, 3> sockets_; // by thread
    std::size_t connected_ = 0;
    std::atomic<std::int64_t> left_;
    // The last member, so that the threads are joined before the sockets and the count that they
    // use are destroyed.
    std::vector<std::jthread> threads_;
};

template <class Server>
void serve(benchmark::State& state, bool echo) {
    const int connections = static_cast<int>(state.range(0));
    double cpu = 0;
    double idle = 0;
    for (auto _ : state) {
        Server server(connections, echo);
        // Taken after the server has been built, so that the difference shows what the connections
        // add and not the loop or the vector.
        const double before = resident_kilobytes();
        clients load(echo);
        for (int i = 0; i < connections; ++i) {
            load.connect(server.port());
            server.accept(); // before the next connect: the listeners' backlogs differ
        }
        // Nothing has been sent yet, so each connection is waiting for its first data.
        idle += (resident_kilobytes() - before) / connections;
        const auto begin = std::chrono::steady_clock::now();
        load.start();
        // Returns after the clients have closed all their connections, so the time covers the
        // whole load.
        cpu += server.serve();
        state.SetIterationTime(
            std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    }
    if (echo) {
        state.SetItemsProcessed(state.iterations() * echoes);
        // For example, 0.5 s of CPU time for one iteration of 100,000 echoes gives 5 microseconds
        // each.
        state.counters["cpu us/echo"] = cpu * 1e6 / double(state.iterations() * echoes);
        state.counters["idle KiB"] = idle / double(state.iterations());
    } else {
        state.SetBytesProcessed(state.iterations() * bulk_size);
        // For example, 0.4 s of CPU time for 2,000,000,000 bytes gives 0.2 s for each 10^9 bytes.
        state.counters["cpu s/GB"] = cpu * 1e9 / double(state.iterations() * bulk_size);
    }
}

template <class Server>
void echo(benchmark::State& state) {
    serve<Server>(state, true);
}

template <class Server>
void bulk(benchmark::State& state) {
    serve<Server>(state, false);
}

// One iteration is already a whole load with a server of its own, so more runs come from
// repetitions. The time is manual to leave out building the server and connecting.
#define EACH_SERVER(work)                                                                                    \
    BENCHMARK(work<epoll_server>)->Arg(1)->Arg(100)->Arg(1000)->UseManualTime()->Iterations(1);              \
    BENCHMARK(work<uv_server>)->Arg(1)->Arg(100)->Arg(1000)->UseManualTime()->Iterations(1);                 \
    BENCHMARK(work<frame_server>)->Arg(1)->Arg(100)->Arg(1000)->UseManualTime()->Iterations(1)

EACH_SERVER(echo);
EACH_SERVER(bulk);

} // namespace

BENCHMARK_MAIN();
