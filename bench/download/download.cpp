// Downloads from the first Write to the final name, each beside what the machine can do at best. The files
// are made in a new folder inside the current one, which needs 5 GiB of room.
#include "download/player/download_player.h"
#include "forgetful_cache.h"
#include "plugin_support/files/temp_filename.h"
#include "spent_time.h"
#include "work_folder.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <thread>
#include <unistd.h>

namespace {

using namespace ferrant;

constexpr std::uint64_t large_size = std::uint64_t{4} << 30;
constexpr std::uint64_t huge_size = std::uint64_t{100} << 30;
constexpr std::uint64_t small_size = 10'000;
constexpr int small_files = 1000;

// Times a shell command and throws if it fails. The redirection is appended to the text, so in a
// chain with && it silences the last command only.
double seconds_of_command(const std::string& command) {
    return seconds_of([&] {
        if (std::system((command + " >/dev/null").c_str()) != 0)
            throw std::runtime_error(command + " failed");
    });
}

double seconds_of_download(const running_host& host, const download_plan& plan) {
    return seconds_of([&] {
        if (play(host, plan).end != download_result::ending::completed)
            throw std::runtime_error("download failed");
    });
}

// One source that sends the file from front to back in pieces of 64 KiB.
download_plan plan_for(const work_folder& folder, std::uint64_t size) {
    return {.folder = folder.path(),
            .name = "file",
            .size = size,
            .content = std::make_shared<played_content>(1),
            .sources = 1,
            .max_stretch = size,
            .min_piece = 64 << 10,
            .max_piece = 64 << 10,
            .in_order = true};
}

// Returns the longest time that the frame thread took to answer while the action ran.
template <class Action>
double longest_stall_during(const running_host& host, const Action& action) {
    double longest = 0;
    std::jthread prober([&](const std::stop_token& stop) {
        // Each probe runs an empty function on the frame thread. A stall that begins during the
        // pause of 2 ms is measured up to 2 ms short.
        for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(2)))
            longest = std::max(longest, seconds_of([&] { host.run([] {}); }));
    });
    action();
    // Assigning an empty thread asks the prober to stop and joins it. Without this, longest would
    // be read while the prober may still write it.
    prober = {};
    return longest;
}

void large_file(benchmark::State& state) {
    const work_folder folder;
    const running_host host;
    const download_plan plan = plan_for(folder, large_size);
    double download = 0;
    for (auto _ : state)
        state.counters["stall_ms"] =
            1000 * longest_stall_during(host, [&] { download = seconds_of_download(host, plan); });
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);

    const std::string file = folder.native("file");
    seconds_of_command("cat " + file); // brings it into the system's cache
    const double sha1sum = seconds_of_command("sha1sum " + file);
    seconds_of_command("rm " + file + " && fallocate -l " + std::to_string(large_size) + ' ' + file +
                       " && sync");
    // notrunc keeps the space that fallocate has reserved. 4 GiB >> 23 makes 512 blocks of 8 MiB,
    // so large_size has to stay a multiple of 8 MiB, or dd would write too little.
    const double dd =
        seconds_of_command("dd if=/dev/zero of=" + file + " bs=8M count=" + std::to_string(large_size >> 23) +
                           " oflag=direct,dsync conv=notrunc status=none");
    state.counters["resident_MB"] = static_cast<double>(usage.ru_maxrss) * 1024 / 1e6;
    state.counters["dd_s"] = dd;
    state.counters["sha1sum_s"] = sha1sum;
    // The slower of the two sets the mark: with dd at 8 s, sha1sum at 6 s and a download of 10 s
    // this gives 10 / 8 = 1.25.
    state.counters["to_slower_peer"] = download / std::max(dd, sha1sum);
}

void write_and_rename(const std::string& path, const char* bytes) {
    const std::string temporary = path + ".part";
    const int file = open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0644);
    // A failed open needs no check of its own: pwrite and close both fail on the descriptor -1,
    // and the next line throws.
    const bool written = pwrite(file, bytes, small_size, 0) == small_size && fsync(file) == 0;
    if (close(file) != 0 || !written) throw std::runtime_error("cannot write " + temporary);
    std::filesystem::rename(temporary, path);
}

// The two take turns, so that both meet the same disk.
void many_small_files(benchmark::State& state) {
    constexpr int files_per_turn = 100;
    const work_folder folder;
    const running_host host;
    download_plan plan = plan_for(folder, small_size);
    double downloads = 0, plain = 0;
    for (auto _ : state) {
        for (int first = 0; first < small_files; first += files_per_turn) {
            for (int i = first; i < first + files_per_turn; ++i) {
                plan.name = "download " + std::to_string(i);
                downloads += seconds_of_download(host, plan);
            }
            for (int i = first; i < first + files_per_turn; ++i)
                plain += seconds_of(
                    [&] { write_and_rename(folder.native(std::to_string(i)), plan.content->at(0)); });
        }
        // Only the downloads count as the iteration's time; the plain writes in the same loop are
        // reported apart.
        state.SetIterationTime(downloads);
    }
    state.counters["plain_s"] = plain;
    state.counters["to_plain"] = downloads / plain;
}

// Returns the bytes that this process has passed to write calls of any kind.
std::uint64_t bytes_written_by_process() {
    // The file holds pairs such as "rchar: 5" and "wchar: 7". The loop stops with the value that
    // belongs to wchar, here 7, and the result is 0 if the file cannot be opened.
    std::ifstream counters("/proc/self/io");
    std::string name;
    std::uint64_t value = 0;
    while (counters >> name >> value && name != "wchar:") {
    }
    return value;
}

// The download continues a sparse data file, because a new one would reserve its 100 GiB.
void huge_file_without_a_disk(benchmark::State& state) {
    const work_folder folder;
    // Declared before the host, which is given a pointer to it, so that it is destroyed after the
    // host.
    forgetful_cache cache;
    const running_host host({}, &cache);
    download_plan plan = plan_for(folder, huge_size);
    plan.continued = true;
    cfgdata_info record;
    record.file_size = huge_size;
    record.uses_temp_suffix = true;
    record.set_block_size(calc_block_size(huge_size));
    cfgfile_manager(plugin_support::cfg_file_name(plan.folder + plan.name), record);
    std::ofstream(folder.native("file.vq")).close();
    std::filesystem::resize_file(folder.native("file.vq"), huge_size);

    using clock_type = std::chrono::steady_clock;
    // The first entry is the start, so with one entry the next end awaited is 10 GiB, then 20 GiB.
    // The test for equality works because the pieces of 64 KiB arrive in order and one ends
    // exactly at each tenth; a boundary that is missed would stop the record there.
    std::vector<clock_type::time_point> tenths{clock_type::now()};
    cache.on_write = [&](std::uint64_t end) {
        if (end == tenths.size() * (huge_size / 10)) tenths.push_back(clock_type::now());
    };
    const std::uint64_t written_before = bytes_written_by_process();
    for (auto _ : state) seconds_of_download(host, plan);
    // tenths[9] is the moment when 90 GiB were written, so the last tenth also includes the work
    // to finish the download.
    const std::chrono::duration<double> first = tenths[1] - tenths[0], last = clock_type::now() - tenths[9];
    state.counters["first_tenth_s"] = first.count();
    state.counters["last_tenth_s"] = last.count();
    // The cache stores nothing, so the file's content is not in this count: 1 GiB of writes would
    // show as 1 percent.
    state.counters["saves_percent"] = 100.0 * double(bytes_written_by_process() - written_before) / huge_size;
}

BENCHMARK(large_file)->Iterations(1)->UseRealTime()->MeasureProcessCPUTime()->Unit(benchmark::kSecond);
BENCHMARK(many_small_files)
    ->Iterations(1)
    ->UseManualTime()
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kSecond);
BENCHMARK(huge_file_without_a_disk)
    ->Iterations(1)
    ->UseRealTime()
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kSecond);

} // namespace

BENCHMARK_MAIN();
