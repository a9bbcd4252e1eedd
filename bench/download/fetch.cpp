// Downloads from nginx on loopback, each beside curl and aria2 in the same run. The files are made in a new
// folder inside the current one, which needs 9 GiB of room. A finished download of ours is on the disk, so
// where the disk matters the peers' files are flushed too.
#include "download/client/download_client.h"
#include "download/player/download_player.h"
#include "fetched_file.h"
#include "peers/test_authority.h"
#include "work_folder.h"

#include <benchmark/benchmark.h>
#include <future>

namespace {

using namespace ferrant;

// Kept in GiB because it serves twice: shifted by 30 it is the file's size, and the CPU times are
// divided by it.
constexpr std::uint64_t large_gibibytes = 4;
constexpr std::uint64_t small_size = 10'000;
constexpr int small_files = 1000;
constexpr int files_per_turn = 100;

// -q has to come first for curl to ignore the user's settings, and --fail turns an HTTP error into
// a failing exit status, on which cost_of throws.
const std::string curl = "curl -q --silent --show-error --fail --noproxy '*' ";

void large_file(benchmark::State& state, bool is_secure) {
    const work_folder folder;
    test_authority authority;
    const nginx_server server({is_secure ? authority.issue() : "", "sendfile on;"});
    const std::string original = put_file(server, large_gibibytes << 30);
    const std::string url = server.url("file"), ca = authority.ca_file(), copy = folder.native("copy");
    // Each run can use the same path, because cost_of_download compares the copy with the original
    // and then deletes it.
    const auto download = [&](const std::string& command) {
        return cost_of_download(command, original, copy);
    };

    cost ours{};
    for (auto _ : state) {
        ours = download(fetch_url + ' ' + url + ' ' + copy + " ca_file=" + ca);
        state.SetIterationTime(ours.seconds);
    }
    const cost of_curl = download(curl + "--cacert " + ca + " -o " + copy + ' ' + url + " && sync " + copy);
    const cost of_aria2 = download(aria2 + "--ca-certificate=" + ca + " -d " + folder.native("") +
                                   " -o copy " + url + " && sync " + copy);
    // curl does not hash what it receives, so its CPU time is joined below with that of a separate
    // SHA-1. The original is hashed, as the copy is already deleted.
    const cost of_sha1 = cost_of("openssl sha1 " + original);

    state.counters["curl_s"] = of_curl.seconds;
    state.counters["aria2_s"] = of_aria2.seconds;
    state.counters["to_curl"] = ours.seconds / of_curl.seconds;
    state.counters["cpu_s_per_GiB"] = ours.cpu_seconds / large_gibibytes;
    state.counters["curl_and_sha1_cpu_s_per_GiB"] =
        (of_curl.cpu_seconds + of_sha1.cpu_seconds) / large_gibibytes;
    state.counters["aria2_cpu_s_per_GiB"] = of_aria2.cpu_seconds / large_gibibytes;
    state.counters["resident_MB"] = ours.resident_megabytes;
    state.counters["curl_resident_MB"] = of_curl.resident_megabytes;
    state.counters["aria2_resident_MB"] = of_aria2.resident_megabytes;
}

// Downloads as the sync engine does: on the frame thread, each file from the end notice of the one before.
void download_one_after_another(download_client& client, const download_order& order, int first) {
    std::promise<bool> all_completed;
    int next = first;
    const auto start_next = [&] {
        download_order numbered = order;
        numbered.name += std::to_string(next++);
        client.open(numbered)->Start();
    };
    client.on_ended = [&](IP2spTask&, std::int32_t type) {
        // With first = 100, the end of file 199 finds next at 200 and reports success. A failure
        // reports at once and starts nothing more, so the promise is set a single time.
        if (type == EXIT_COMPLETED && next < first + files_per_turn) return start_next();
        all_completed.set_value(type == EXIT_COMPLETED);
    };
    client.host().run(start_next);
    const bool completed = all_completed.get_future().get();
    // set_value wakes this thread while the handler may still be running. Clearing it on the frame
    // thread waits until the handler has returned, and it comes before the throw because the
    // handler refers to locals that die here.
    client.host().run([&] { client.on_ended = nullptr; });
    if (!completed) throw std::runtime_error("a download failed");
}

// The same files without a network, as bench_download makes them.
void write_files_alone(const running_host& host, const work_folder& folder, int first) {
    // The smallest and the largest piece are both the file's size, so each file arrives in a
    // single piece.
    download_plan plan{.folder = folder.path(),
                       .size = small_size,
                       .content = std::make_shared<played_content>(1),
                       .sources = 1,
                       .max_stretch = small_size,
                       .min_piece = small_size,
                       .max_piece = small_size,
                       .in_order = true};
    for (int i = first; i < first + files_per_turn; ++i) {
        plan.name = "alone " + std::to_string(i);
        if (play(host, plan).end != download_result::ending::completed)
            throw std::runtime_error("a file failed");
    }
}

void many_small_files(benchmark::State& state) {
    const work_folder folder;
    const nginx_server server;
    const std::string original = put_file(server, small_size);
    const std::string url = server.url("file"), range = "[1-" + std::to_string(small_files) + ']';
    download_client client;
    // The last two also ask the hub for further sources.
    const download_order orders[] = {
        {url, folder.path(), "ours "},
        {.url = url, .folder = folder.path(), .name = "searched ", .searches = true},
        {.url = url + "?a=b", .folder = folder.path(), .name = "query ", .searches = true}};

    double alone = 0, of_orders[std::size(orders)] = {};
    const double& ours = of_orders[0];
    for (auto _ : state) {
        // In turns, because flushes take most of the time of all, and the disk's speed drifts.
        for (int first = 0; first < small_files; first += files_per_turn) {
            for (std::size_t i = 0; i < std::size(orders); ++i)
                of_orders[i] += seconds_of([&] { download_one_after_another(client, orders[i], first); });
            alone += seconds_of([&] { write_files_alone(client.host(), folder, first); });
        }
        state.SetIterationTime(ours);
    }
    // Checked after the timed part, so that reading the files back adds nothing to the sums.
    for (int i = 0; i < small_files; ++i)
        if (content_on_disk(folder.native("ours " + std::to_string(i))) != content_on_disk(original))
            throw std::runtime_error("a file has not arrived whole");
    // curl expands the range to 1000 URLs and puts the current number in place of #1. The single
    // quotes keep the brackets and the question mark from the shell, and the header gives every
    // file a connection of its own.
    const cost of_curl = cost_of(curl + "-H 'Connection: close' -o '" + folder.native("curl #1") + "' '" +
                                 url + '?' + range + '\'');
    {
        // The stream ends with this block, so the list is written out before aria2 reads it. An
        // indented line is an option for the URL above it, here the name of the file.
        std::ofstream list(folder.native("list"));
        for (int i = 0; i < small_files; ++i) list << url << "\n out=aria2 " << i << '\n';
    }
    const cost of_aria2 = cost_of(aria2 + "-j1 -d " + folder.native("") + " -i " + folder.native("list"));

    state.counters["files_alone_s"] = alone;
    state.counters["with_search_s"] = of_orders[1];
    state.counters["with_search_and_query_s"] = of_orders[2];
    state.counters["curl_s"] = of_curl.seconds;
    state.counters["aria2_s"] = of_aria2.seconds;
    // The aim is the time of the files alone plus three times that of curl. With 4 s alone, 2 s
    // for curl and 9 s for ours this gives 9 / 10 = 0.9.
    state.counters["to_aim"] = ours / (alone + 3 * of_curl.seconds);
}

void five_slow_connections(benchmark::State& state) {
    const work_folder folder;
    // The limit holds for each connection, so five together reach 10 MiB/s and need about 25.6 s
    // for 256 MiB, while the single connection of curl needs about 128 s.
    const nginx_server server({.directives = "limit_rate 2m;"});
    const std::string original = put_file(server, 256 * mebibyte);
    const std::string url = server.url("file"), copy = folder.native("copy");
    const auto download = [&](const std::string& command) {
        return cost_of_download(command, original, copy).seconds;
    };

    double ours = 0;
    for (auto _ : state) {
        ours = download(fetch_url + ' ' + url + ' ' + copy + " connections=5");
        state.SetIterationTime(ours);
    }
    const double of_aria2 =
        download(aria2 + "-x5 -s5 -k1M -d " + folder.native("") + " -o copy " + url + " && sync " + copy);
    state.counters["aria2_s"] = of_aria2;
    state.counters["to_aria2"] = ours / of_aria2;
    state.counters["curl_one_connection_s"] = download(curl + "-o " + copy + ' ' + url + " && sync " + copy);
}

// Manual time means that the loop of each benchmark has to call SetIterationTime, which leaves the
// checks and the peers' runs out of the result.
void once(benchmark::internal::Benchmark* registered) {
    registered->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond);
}

BENCHMARK_CAPTURE(large_file, http, false)->Apply(once);
BENCHMARK_CAPTURE(large_file, https, true)->Apply(once);
BENCHMARK(many_small_files)->Apply(once);
BENCHMARK(five_slow_connections)->Apply(once);

} // namespace

BENCHMARK_MAIN();
