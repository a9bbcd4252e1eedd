// The CPU time that one report to the statistics server costs the frame thread, from the record to the reply,
// when so many are queued at once. It should not depend on their number.
#include "peers/service_peers.h"
#include "plugins/stat/statistics_host.h"
#include "spent_time.h"

#include <benchmark/benchmark.h>
#include <future>

namespace {

using namespace zu_stat;

class client final : private statistics_host {
public:
    explicit client(const service_peers& servers) : statistics_host(servers.client_settings()) {
        start_with_agent();
        service_->AddStatObject(source_.get());
    }

    // Queues the reports, and returns the time that they have taken when the last reply is there.
    double cpu_seconds(std::int64_t reports) {
        std::promise<double> ended;
        double started = 0;
        source_->on_reply = [&] {
            if (--reports == 0) ended.set_value(thread_cpu_seconds() - started);
        };
        on_frame([&, count = reports] {
            started = thread_cpu_seconds();
            for (std::int64_t i = 0; i < count; ++i) service_->ReportStatObject(report_id, source_.get());
        });
        return ended.get_future().get();
    }

private:
    const com_ptr<scripted_source> source_ = make_source("source");
};

void report(benchmark::State& state) {
    const service_peers servers;
    client client(servers);
    client.cpu_seconds(100); // connects
    const std::int64_t reports = state.range(0);
    for (auto _ : state) state.SetIterationTime(client.cpu_seconds(reports) / double(reports));
}
BENCHMARK(report)->Arg(100)->Iterations(100)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(report)->Arg(10'000)->Iterations(2)->UseManualTime()->Unit(benchmark::kMicrosecond);

} // namespace

BENCHMARK_MAIN();
