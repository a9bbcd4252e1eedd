// Downloads over TLS from nginx on loopback.
//
// "cpu_s_per_GiB" is the CPU time, user and system, of the receiving process: ours beside curl's, with the
// same cipher. Compare medians of interleaved runs:
//   build/release/bin/bench_tls --benchmark_filter=receive --benchmark_repetitions=9
//       --benchmark_enable_random_interleaving=true --benchmark_report_aggregates_only=true
// "layered" brings 1 GiB through a limit, TLS and SOCKS5 into a file and compares it. Its "rate_of_limit" is
// the rate of a second download over ten seconds, divided by that one's limit.
#include "framework/started_frame.h"
#include "framework/tls/device_download.h"
#include "peers/nginx_server.h"
#include "peers/proxy_servers.h"
#include "peers/test_authority.h"
#include "plugin_support/com/module_frame.h"
#include "spent_time.h"

#include <benchmark/benchmark.h>
#include <random>
#include <thread>

namespace {

using namespace plugin_support;
using framework::device_download;
using connection = std::unique_ptr<asyn_socket_device>;

constexpr std::uint64_t gibibyte = 1 << 30;

// The server with its files "large" and "small", and a frame that trusts it.
struct setup {
    setup() {
        module_frame = started.frame.get();
        server.files().write("small", "x");
        std::ofstream large(server.files().native() / "large", std::ios::binary);
        std::vector<std::uint64_t> block(1 << 17);
        std::mt19937_64 random;
        const std::streamsize block_bytes = std::ssize(block) * sizeof block[0];
        for (std::uint64_t size = 0; size < gibibyte; size += block_bytes) {
            std::ranges::generate(block, std::ref(random));
            large.write(reinterpret_cast<const char*>(block.data()), block_bytes);
        }
    }
    ~setup() { module_frame = nullptr; }

    test_authority authority;
    const nginx_server server{
        {authority.issue(), "ssl_conf_command Ciphersuites TLS_AES_256_GCM_SHA384;", "TLSv1.3"}};
    framework::started_frame started{setting_values{{"ssl/ca_file", authority.ca_file()}}};
};

setup* bench = nullptr;

connection plain() {
    return std::make_unique<asyn_socket_device_imp>();
}

connection secured(connection inner) {
    return std::make_unique<asyn_ssl_socket_device>(std::move(inner));
}

connection limited(connection inner, std::uint32_t bytes_per_second) {
    com_ptr<ISpeedLimit> limit;
    module_frame->CreateSpeedLimit(limit.out());
    limit->SetLimit(bytes_per_second);
    return std::make_unique<limit_asyn_socket_device>(std::move(inner), limit.get());
}

// Returns the number of bytes received.
std::uint64_t fetch(std::string_view name) {
    std::optional<device_download> download;
    bench->started.run([&] { download.emplace(secured(plain()), bench->server.port(), name); });
    download->wait();
    const std::uint64_t received = download->received();
    bench->started.run([&] { download.reset(); });
    return received;
}

void receive_frame(benchmark::State& state) {
    const double before = cpu_seconds(RUSAGE_SELF);
    for (auto _ : state)
        if (fetch("large") != gibibyte) state.SkipWithError("the download is incomplete");
    state.counters["cpu_s_per_GiB"] = cpu_seconds(RUSAGE_SELF) - before;
}

void receive_curl(benchmark::State& state) {
    const std::string command = "curl -fsS --noproxy '*' -o /dev/null --cacert " +
                                bench->authority.ca_file() +
                                " https://127.0.0.1:" + std::to_string(bench->server.port()) + "/large";
    const double before = cpu_seconds(RUSAGE_CHILDREN);
    for (auto _ : state)
        if (std::system(command.c_str()) != 0) state.SkipWithError("curl has failed");
    state.counters["cpu_s_per_GiB"] = cpu_seconds(RUSAGE_CHILDREN) - before;
}

// A connection, its handshake and one byte.
void small_file(benchmark::State& state) {
    for (auto _ : state)
        if (fetch("small") != 1) state.SkipWithError("the download is incomplete");
}

// The argument is the second download's limit.
void layered(benchmark::State& state) {
    constexpr std::uint32_t first_limit = 100 << 20; // keeps it running for about as long as the second
    constexpr std::chrono::seconds period(10);
    const auto limit = static_cast<std::uint32_t>(state.range(0));
    const microsocks_server proxy;
    const scratch_folder folder;
    const auto chain = [&](std::uint32_t bytes_per_second) {
        return limited(secured(std::make_unique<asyn_socks_socket_device>(plain(), "127.0.0.1", proxy.port(),
                                                                          proxy.user, proxy.password)),
                       bytes_per_second);
    };
    for (auto _ : state) {
        std::optional<device_download> first, second;
        bench->started.run([&] {
            first.emplace(chain(first_limit), bench->server.port(), "large", folder.path("copy"));
            second.emplace(chain(limit), bench->server.port(), "large");
        });
        std::this_thread::sleep_for(period);
        state.counters["rate_of_limit"] = double(second->received()) / period.count() / limit;
        first->wait();
        bench->started.run([&] { first.reset(), second.reset(); });
    }
    const std::string compare = "cmp " + (bench->server.files().native() / "large").string() + " " +
                                (folder.native() / "copy").string();
    if (std::system(compare.c_str()) != 0) state.SkipWithError("the copy differs");
}

BENCHMARK(receive_frame)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(receive_curl)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(small_file)->Iterations(1000)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(layered)->Arg(50'000)->Arg(2'000'000)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

} // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    setup made;
    bench = &made;
    benchmark::RunSpecifiedBenchmarks();
}
