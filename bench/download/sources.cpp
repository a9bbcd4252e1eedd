// Downloads of one file from several servers on loopback, which the hub names, with one connection to each.
// aria2 downloads from the same URLs in the same run. The files are made in a new folder inside the current
// one, which needs 13 GiB of room.
#include "download/hub/hub_file.h"
#include "download/hub/test_hub.h"
#include "fetched_file.h"

#include <benchmark/benchmark.h>
#include <future>
#include <list>
#include <numeric>

namespace {

using namespace ferrant;

constexpr double mebibytes_per_second[] = {8, 4, 2, 0.25};
constexpr std::uint64_t limited_size = 512 * mebibyte;
constexpr std::uint64_t large_gibibytes = 4;

// nginx servers of the same file, each on an address of its own. The first is the origin.
class file_servers {
public:
    // A server with a rate of 0 has no limit.
    file_servers(std::uint64_t size, std::span<const double> rates) : size_(size) {
        for (const double rate : rates) {
            std::string directives = "sendfile on;";
            // Counting in KiB keeps the slowest rate a whole number: 0.25 MiB/s becomes 256k.
            if (rate != 0) directives += "limit_rate " + std::to_string(int(rate * 1024)) + "k;";
            servers_.emplace_back(nginx_options{.directives = directives,
                                                .address = "127.0.0." + std::to_string(servers_.size() + 2)});
        }
        const std::string original = put_file(servers_.front(), size);
        // Hard links let all servers send the same file, so it takes room once on the disk and
        // once in the system's cache.
        for (auto server = std::next(servers_.begin()); server != servers_.end(); ++server)
            std::filesystem::create_hard_link(original, file_of(*server));
        describe_to_hub();
    }

    // Makes every block that this server sends wrong.
    void spoil(std::size_t number) {
        // The number counts from 0, and 0 is not allowed, because the origin's file is the source
        // of the copy. The hub's description was made in the constructor, from the sound file, and
        // stays as it was.
        const std::filesystem::path copy = file_of(*std::next(servers_.begin(), number));
        // The link has to go first. Writing through it would change the one file that all servers
        // share.
        std::filesystem::remove(copy);
        std::filesystem::copy_file(original(), copy);
        std::fstream file(copy, std::ios::in | std::ios::out | std::ios::binary);
        // Five bytes at every multiple of min_block_size spoil each block that starts at such a
        // place.
        for (std::uint64_t at = 0; at < size_; at += min_block_size)
            file.seekp(std::streamoff(at)).write("wrong", 5);
    }

    nginx_server& origin() { return servers_.front(); }
    std::string original() const { return file_of(servers_.front()); }

    // Only the origin's URL is on the command line; the others come from the hub file. The output
    // is kept for percent_received_twice, as this redirection takes precedence over the one that
    // cost_of puts around the command.
    std::string our_command() const {
        return fetch_url + ' ' + urls_.front() + ' ' + copy() + " hub_file=" + folder_.native("hub") + " >" +
               folder_.native("printed");
    }
    std::string command_of_aria2() const {
        std::string command =
            aria2 + "-k1M -x1 -s" + std::to_string(urls_.size()) + " -d " + folder_.native("") + " -o copy";
        for (const std::string& url : urls_) command += ' ' + url;
        return command + " && sync " + copy();
    }
    // Names no hub file and leaves the printed output alone, so percent_received_twice still
    // speaks of our_command.
    std::string command_for_origin_only() const { return fetch_url + ' ' + urls_.front() + ' ' + copy(); }
    cost cost_of_command(const std::string& command) const {
        return cost_of_download(command, original(), copy());
    }

    // Returns the part of the file that our last download has received more than once, in percent.
    double percent_received_twice() const {
        std::ifstream printed(folder_.native("printed"));
        std::string word;
        while (printed >> word && word != "completed") {
        }
        // Stays 0 if the word is not found, which gives -100 percent. A file of 1000 bytes for
        // which 1050 were received gives 5 percent.
        std::uint64_t received = 0;
        printed >> received;
        return 100 * (double(received) / double(size_) - 1);
    }

private:
    static std::string file_of(const nginx_server& server) { return server.files().native() / "file"; }
    std::string copy() const { return folder_.native("copy"); }

    void describe_to_hub() {
        for (const nginx_server& server : servers_) urls_.push_back(server.url("file"));
        std::ifstream file(original(), std::ios::binary);
        const auto read = [&](range r, void* buffer) {
            file.seekg(std::streamoff(r.pos()));
            return bool(file.read(static_cast<char*>(buffer), std::streamsize(r.length())));
        };
        // The origin is left out of the list, as the command line already names it.
        write_hub_file(folder_.native("hub"), info_of_file(size_, read, gcid_confirmed),
                       {urls_.begin() + 1, urls_.end()});
    }

    const work_folder folder_;
    const std::uint64_t size_;
    std::list<nginx_server> servers_;
    std::vector<std::string> urls_;
};

// What happens to the servers during a download.
enum class fault { none, fastest_killed, second_wrong };

void limited_servers(benchmark::State& state, fault what) {
    file_servers servers(limited_size, mebibytes_per_second);
    if (what == fault::second_wrong) servers.spoil(1);
    // A server that sends wrong blocks adds nothing to the sum. All four give 14.25 MiB/s and 512
    // / 14.25 = 35.9 s; without the second it is 10.25 MiB/s and 50 s.
    const double sum = std::reduce(std::begin(mebibytes_per_second), std::end(mebibytes_per_second)) -
                       (what == fault::second_wrong ? mebibytes_per_second[1] : 0);
    const double ideal_seconds = double(limited_size / mebibyte) / sum;
    const auto seconds_of_download = [&](const std::string& command) {
        if (what != fault::fastest_killed) return servers.cost_of_command(command).seconds;
        // The download runs on another thread while this one waits half of the ideal time, about
        // 18 s, and then kills the origin, the fastest server.
        std::future<cost> download = std::async([&] { return servers.cost_of_command(command); });
        download.wait_for(std::chrono::duration<double>(ideal_seconds / 2));
        servers.origin().kill();
        // get waits for the end and passes on the exception if the command has failed. The origin
        // starts again afterwards, so that the run of aria2 also begins with all servers.
        const double seconds = download.get().seconds;
        servers.origin().start();
        return seconds;
    };

    double ours = 0;
    for (auto _ : state) {
        ours = seconds_of_download(servers.our_command());
        state.SetIterationTime(ours);
    }
    state.counters["received_twice_percent"] = servers.percent_received_twice();
    // When the origin is killed, the sum of the rates changes midway, so there is no such ratio
    // for that case.
    if (what != fault::fastest_killed) state.counters["to_sum_of_rates"] = ours / ideal_seconds;
    // aria2 gets no checksums here, so it could keep wrong blocks, and the comparison in
    // cost_of_download would throw.
    if (what == fault::second_wrong) return;
    const double of_aria2 = seconds_of_download(servers.command_of_aria2());
    state.counters["aria2_s"] = of_aria2;
    state.counters["to_aria2"] = ours / of_aria2;
}

void large_file(benchmark::State& state) {
    // Zeros mean no limit, and the length of the array sets the number of servers.
    const double no_limits[4] = {};
    const file_servers servers(large_gibibytes << 30, no_limits);
    cost ours{};
    for (auto _ : state) {
        ours = servers.cost_of_command(servers.our_command());
        state.SetIterationTime(ours.seconds);
    }
    state.counters["received_twice_percent"] = servers.percent_received_twice();
    const cost one_server = servers.cost_of_command(servers.command_for_origin_only());
    const cost of_aria2 = servers.cost_of_command(servers.command_of_aria2());

    state.counters["cpu_s_per_GiB"] = ours.cpu_seconds / large_gibibytes;
    state.counters["resident_MB"] = ours.resident_megabytes;
    state.counters["one_server_s"] = one_server.seconds;
    state.counters["one_server_cpu_s_per_GiB"] = one_server.cpu_seconds / large_gibibytes;
    state.counters["one_server_resident_MB"] = one_server.resident_megabytes;
    // Below 1, four servers are faster than the origin alone.
    state.counters["to_one_server"] = ours.seconds / one_server.seconds;
    state.counters["aria2_s"] = of_aria2.seconds;
    state.counters["aria2_cpu_s_per_GiB"] = of_aria2.cpu_seconds / large_gibibytes;
    state.counters["aria2_resident_MB"] = of_aria2.resident_megabytes;
}

void once(benchmark::internal::Benchmark* registered) {
    registered->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond);
}

BENCHMARK_CAPTURE(limited_servers, all_sound, fault::none)->Apply(once);
BENCHMARK_CAPTURE(limited_servers, fastest_killed, fault::fastest_killed)->Apply(once);
BENCHMARK_CAPTURE(limited_servers, second_wrong, fault::second_wrong)->Apply(once);
BENCHMARK(large_file)->Apply(once);

} // namespace

BENCHMARK_MAIN();
