#pragma once

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

// Returns the names in a folder, read directly from the disk, unsorted.
inline std::vector<std::string> names_on_disk(const std::filesystem::path& folder) {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        names.push_back(entry.path().filename());
    return names;
}

// Returns a file's content, read directly from the disk.
inline std::string content_on_disk(const std::filesystem::path& file) {
    std::ostringstream content;
    content << std::ifstream(file, std::ios::binary).rdbuf();
    return std::move(content).str();
}

// A folder in the tests' home for one test; it is deleted with all its contents.
class scratch_folder {
public:
    scratch_folder() {
        std::string path = std::string(std::getenv("HOME")) + "/scratch-XXXXXX";
        if (!mkdtemp(path.data())) throw std::filesystem::filesystem_error("no scratch folder", path, {});
        native_ = path;
    }
    scratch_folder(const scratch_folder&) = delete;
    scratch_folder& operator=(const scratch_folder&) = delete;
    ~scratch_folder() {
        std::error_code ignored;
        std::filesystem::remove_all(native_, ignored);
    }

    // Return its Linux path, and its path inside the system: C:\scratch-...
    const std::filesystem::path& native() const { return native_; }
    std::string path() const { return "C:\\" + native_.filename().string(); }
    std::string path(std::string_view below) const { return path() + '\\' + std::string(below); }

    // Creates a file and its parent folders. The name is used literally.
    void write(const std::string& native_name, std::string_view content = {}) const {
        std::filesystem::create_directories((native_ / native_name).parent_path());
        std::ofstream(native_ / native_name, std::ios::binary) << content;
    }

private:
    std::filesystem::path native_;
};
