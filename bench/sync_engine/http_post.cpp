// The engine's HTTP client beside a blocking socket: posts of one size over one connection, each answered
// before the next. A stall by TCP's delayed acknowledgements would show as tens of milliseconds.
#include "sync_engine/session/handlers/handler_rig.h"

#include <benchmark/benchmark.h>
#include <semaphore>
#include <thread>

namespace {

using namespace halvesta;

const std::string reply = http_ok("stored");

// Answers every request on one connection, without keeping its body.
void serve(const framework::plain_listener& listener, std::size_t body_length) {
    const framework::plain_socket connection = listener.accept();
    std::string buffer(1 << 20, '\0');
    for (;;) {
        ssize_t count = recv(connection.get(), buffer.data(), buffer.size(), 0);
        // The connection was closed or failed, which is what ends the server thread.
        if (count <= 0) return;
        // For blocking_socket the head has 15 characters and its end 4, so a body of 1000 bytes
        // makes a length of 1019. The end of the head is sought in the first piece. Later pieces
        // overwrite that one, as only their count matters.
        const std::size_t length = buffer.find("\r\n\r\n") + 4 + body_length;
        for (std::size_t received = count; received < length; received += count)
            if ((count = recv(connection.get(), buffer.data(), buffer.size(), 0)) <= 0) return;
        connection.send(reply);
    }
}

class poster final : public http_data_handler {
public:
    poster(const server_address& server, const http_context& context) : http_data_handler(server, context) {}

    using http_data_handler::start_post;
    std::binary_semaphore answered{0};

private:
    void on_reply(std::string) override { answered.release(); }
    // Without a reply nothing would release the semaphore, and the benchmark would wait forever.
    void on_failure(const request_failure&) override { std::abort(); }
};

void engine_client(benchmark::State& state) {
    const std::string body(state.range(0), 'x');
    const framework::plain_listener listener;
    // The thread is joined on destruction, and serve returns when its connection ends. The rig and
    // the client are declared later, so they are gone before that join.
    const std::jthread server([&] { serve(listener, body.size()); });
    handler_rig rig(listener.port());
    // Optional, so that the client can be created and destroyed inside rig.run, where its posts
    // are started too.
    std::optional<poster> client;
    rig.run([&] { client.emplace(rig.server, rig.context()); });
    for (auto _ : state) {
        rig.run([&] { client->start_post("/", body); });
        client->answered.acquire();
    }
    rig.run([&] { client.reset(); });
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

void blocking_socket(benchmark::State& state) {
    // The head gives no length, as serve is told the body's size.
    const std::string request = "POST / HTTP/1.1\r\n\r\n" + std::string(state.range(0), 'x');
    const framework::plain_listener listener;
    const std::jthread server([&] { serve(listener, state.range(0)); });
    const framework::plain_socket connection = framework::connect_to_loopback(listener.port());
    for (auto _ : state) {
        connection.send(request);
        connection.receive(reply.size());
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

void sizes(benchmark::internal::Benchmark* run) {
    // The last size, 4 MiB, exceeds serve's buffer of 1 MiB and takes several calls of recv.
    run->Arg(1'000)->Arg(70'000)->Arg(140'000)->Arg(500'000)->Arg(4 << 20);
    run->UseRealTime()->Unit(benchmark::kMicrosecond);
}
BENCHMARK(engine_client)->Apply(sizes);
BENCHMARK(blocking_socket)->Apply(sizes);

} // namespace

BENCHMARK_MAIN();
