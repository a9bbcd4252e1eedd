// Brings many files of 1 KB from the storage service into an empty folder. The timers allow 60 a second.
// Prints how many were installed a second, from the first to the last, and the engine's CPU time.
//
//     build/release/bin/bench_small_downloads [FILES] [same] [CLOCK_RATE]
//
// With "same" all files have one content.
#include "spent_time.h"
#include "sync_engine/transfer/download/download_rig.h"
#include "work_folder.h"

#include <iostream>

using namespace halvesta;

int main(int count, char** arguments) {
    const std::vector<std::string> options(arguments + 1, arguments + count);
    const int files = options.empty() ? 10'000 : std::stoi(options[0]);
    const bool is_same = options.size() > 1 && options[1] == "same";
    const int rate = options.size() > 1 && options.back() != "same" ? std::stoi(options.back()) : 1;

    const work_folder work;
    download_rig rig({}, static_cast<std::uint32_t>(rate));
    std::vector<std::string> contents;
    std::vector<download_rig::version> versions;
    for (int i = 0; i < files; ++i) {
        std::string content = std::to_string(is_same ? 0 : i);
        content.resize(1024, '.');
        versions.push_back({"/folder" + std::to_string(i % 100) + '/' + std::to_string(i), content});
        if (i == 0 || !is_same) contents.push_back(std::move(content));
    }
    rig.store(contents);
    rig.announce(versions);

    const double cpu = cpu_seconds(RUSAGE_SELF);
    rig.start();
    rig.wait_until([&] { return rig.manager().file_count() < versions.size(); });
    const std::uint64_t first = platform::tick64();
    rig.next("downloaded");
    const double seconds = static_cast<double>(platform::tick64() - first) / 1000;
    std::cout << files / seconds << " files a second; " << cpu_seconds(RUSAGE_SELF) - cpu
              << " s of CPU time, " << rig.downloads() << " downloads\n";
}
