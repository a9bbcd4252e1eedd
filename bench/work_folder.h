// What the benchmarks of downloads share.
#pragma once

#include "platform/files/path.h"

#include <chrono>
#include <filesystem>
#include <unistd.h>

using clock_type = std::chrono::steady_clock;

// An empty folder for one benchmark. It is also the home folder, where the host keeps its stores.
class work_folder {
public:
    work_folder() {
        std::filesystem::create_directory(native_);
        setenv("HOME", native_.c_str(), 1);
    }
    ~work_folder() { std::filesystem::remove_all(native_); }

    std::string native(const std::string& name) const { return native_ / name; }
    std::string path() const { return platform::from_native_path(native_.string()).value() + '\\'; }

private:
    const std::filesystem::path native_ = std::filesystem::absolute("bench-" + std::to_string(getpid()));
};

template <class Action>
double seconds_of(const Action& action) {
    const clock_type::time_point start = clock_type::now();
    action();
    return std::chrono::duration<double>(clock_type::now() - start).count();
}
