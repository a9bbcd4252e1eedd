#pragma once

#include "platform/files/path.h"

#include <filesystem>
#include <unistd.h>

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
