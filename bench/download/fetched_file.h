// What the benchmarks of downloads from nginx share.
#pragma once

#include "peers/nginx_server.h"
#include "spent_time.h"
#include "work_folder.h"

#include <algorithm>
#include <random>
#include <sys/wait.h>

constexpr std::uint64_t mebibyte = 1 << 20;

inline const std::string fetch_url =
    std::filesystem::read_symlink("/proc/self/exe").replace_filename("fetch_url");
inline const std::string aria2 = "aria2c --no-conf --quiet --no-proxy=127.0.0.0/8 ";

struct cost {
    double seconds;
    double cpu_seconds; // user and system
    double resident_megabytes;
};

// Runs a shell command line. Throws if it fails.
inline cost cost_of(const std::string& command) {
    const std::string quiet = "(" + command + ") >/dev/null";
    int status = -1;
    rusage used{};
    const double seconds = seconds_of([&] {
        const pid_t child = fork(); // a spawned child would count this program's peak memory as its own
        if (child == 0) _exit(execl("/bin/sh", "sh", "-c", quiet.c_str(), nullptr));
        if (child > 0) wait4(child, &status, 0, &used);
    });
    if (status != 0) throw std::runtime_error(command + " failed");
    return {seconds, cpu_seconds(used), double(used.ru_maxrss) * 1024 / 1e6};
}

// Puts a file of random bytes on the server, on its disk and in the system's cache. Returns its place.
inline std::string put_file(const nginx_server& server, std::uint64_t size) {
    const std::string path = server.files().native() / "file";
    std::vector<std::uint64_t> block(mebibyte / sizeof(std::uint64_t));
    std::mt19937_64 random;
    std::ofstream file(path, std::ios::binary);
    for (std::uint64_t at = 0; at < size; at += mebibyte) {
        std::ranges::generate(block, std::ref(random));
        file.write(reinterpret_cast<const char*>(block.data()),
                   std::streamsize(std::min(mebibyte, size - at)));
    }
    file.close();
    cost_of("sync " + path);
    return path;
}

// Runs a command that downloads to `copy`, checks that file and deletes it.
inline cost cost_of_download(const std::string& command, const std::string& original,
                             const std::string& copy) {
    const cost measured = cost_of(command);
    cost_of("cmp " + original + ' ' + copy + " && rm " + copy + " && sync -f " + original);
    return measured;
}
