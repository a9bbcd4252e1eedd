// Starts the search for local changes with 100,000 unchanged files in 1,000 folders: it loads the journal,
// watches the folders and compares all with the disk. Beside it, `find` reads the same sizes and times.
// Compare the CPU times.
//
//     bench_start_scan
#include "spent_time.h"
#include "sync_engine/state/changes/watched_folder.h"

#include <cstdio>
#include <malloc.h>

namespace {

void measure(const char* name, int who, const std::function<void()>& action) {
    const double before = cpu_seconds(who);
    const double elapsed = seconds_of(action);
    std::printf("%-8s CPU %.2f s, elapsed %.2f s\n", name, cpu_seconds(who) - before, elapsed);
}

} // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv); // the fixture reports its failures there
    halvesta::watched_folder folder(/*root=*/{}, /*clock_rate=*/1);
    for (int i = 0; i < 100'000; ++i) {
        const auto parent = folder.native() / ("folder " + std::to_string(i / 100));
        if (i % 100 == 0) std::filesystem::create_directory(parent);
        std::ofstream(parent / ("a file of a common length " + std::to_string(i) + ".txt")) << i;
    }
    const auto start = [&] {
        folder.start();
        folder.wait_for_scan();
    };
    measure("first", RUSAGE_SELF, start);
    folder.commit();
    for (int round = 0; round < 3; ++round) {
        folder.stop();
        measure("start", RUSAGE_SELF, start);
        const std::string command = "find '" + folder.native().string() + "' -printf '%s %T@\\n' >/dev/null";
        measure("find", RUSAGE_CHILDREN, [&] { (void)!std::system(command.c_str()); });
    }
    std::printf("memory   %.1f MB in use\n", mallinfo2().uordblks / 1e6);
    measure("idle", RUSAGE_SELF, [] { sleep(30); });
}
