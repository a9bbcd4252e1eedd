// Hashes a file of 4 GiB from memory, as the engine does, beside md5sum and openssl. The file is made in the
// current folder: choose one on a tmpfs.
//
//     cd /dev/shm && bench_hashing --benchmark_repetitions=3
//
// The engine pauses for 1 ms after every 50 blocks; "pauses_s" is what those take.
#include "platform/threads/wait.h"
#include "spent_time.h"
#include "sync_engine/base/files/file_util.h"
#include "sync_engine/state/hashing/file_hasher.h"
#include "work_folder.h"

#include <benchmark/benchmark.h>
#include <fstream>

using namespace halvesta;

namespace {

constexpr std::uint64_t file_size = std::uint64_t{4} << 30;

struct cost {
    double elapsed, cpu;
};

template <class Action>
cost cost_of(int of_whom, const Action& action) {
    // RUSAGE_CHILDREN counts a child once it has ended and been waited for, which std::system does
    // before it returns.
    const double before = cpu_seconds(of_whom);
    const double elapsed = seconds_of(action);
    return {elapsed, cpu_seconds(of_whom) - before};
}

cost cost_of_command(const std::string& command) {
    return cost_of(RUSAGE_CHILDREN, [&] {
        if (std::system((command + " >/dev/null").c_str()) != 0)
            throw std::runtime_error(command + " failed");
    });
}

void make_file(const std::string& native_path) {
    std::ofstream file(native_path, std::ios::binary);
    const std::string piece(1 << 20, 'x');
    for (std::uint64_t size = 0; size < file_size; size += piece.size()) file << piece;
    // A failed write leaves the stream in a failed state, so one test after the flush covers the
    // 4096 pieces.
    if (!file.flush()) throw std::runtime_error("no room for the file");
}

double seconds_of_pauses() {
    constexpr int sample = 2000;
    const double seconds = seconds_of([] {
        for (int i = 0; i < sample; ++i) platform::sleep(1);
    });
    // A sleep can last longer than asked, so the real average is measured. If 2000 take 2.2 s, one
    // takes 1.1 ms, and that is multiplied by the number of whole groups of 50 blocks in the file.
    return seconds / sample * static_cast<double>(file_size / hash_block_size / 50);
}

void hash_large_file(benchmark::State& state) {
    const work_folder folder;
    make_file(folder.native("file"));
    const sync_folder root{file_path::from_utf8(folder.path())};
    file_util::file_info info;
    file_util::get_file_info(root.make_local_path(u"/file"), info);
    cost engine{};
    for (auto _ : state) {
        hash_result result;
        result.request = {{}, {}, u"/file", info.size, info.last_modified};
        engine = cost_of(RUSAGE_SELF, [&] { file_hasher(root).hash(result, [] { return true; }); });
        if (result.code != hash_code::hashed) throw std::runtime_error("hashing failed");
        state.SetIterationTime(engine.elapsed);
    }
    const cost md5sum = cost_of_command("md5sum " + folder.native("file"));
    const cost openssl = cost_of_command("openssl md5 " + folder.native("file"));
    // The tool with less CPU time is the measure for both ratios, even if the other had less
    // elapsed time.
    const cost& faster = md5sum.cpu < openssl.cpu ? md5sum : openssl;
    const double pauses = seconds_of_pauses();
    state.counters["cpu_s"] = engine.cpu;
    state.counters["md5sum_cpu_s"] = md5sum.cpu;
    state.counters["openssl_cpu_s"] = openssl.cpu;
    state.counters["cpu_to_faster"] = engine.cpu / faster.cpu;
    state.counters["pauses_s"] = pauses;
    // The tools do not make these pauses, so they are added to the tool's side. With 12 s for the
    // engine, 8 s for the tool and 2 s of pauses this gives 1.2.
    state.counters["elapsed_to_faster_and_pauses"] = engine.elapsed / (faster.elapsed + pauses);
}

// Manual time reports the hashing alone, without making the file or running the tools, which
// happen outside the loop.
BENCHMARK(hash_large_file)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond);

} // namespace

BENCHMARK_MAIN();
