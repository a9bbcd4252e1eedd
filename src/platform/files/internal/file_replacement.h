// Replacing a file atomically. Private to the platform layer.
#pragma once

#include "platform/internal/descriptor.h"

#include <optional>
#include <string>
#include <string_view>

namespace platform {

// Returns the name of the file that holds a file's next content. The sync engine ignores such names.
std::string temporary_name_of(std::string_view native_name);

// Writes a file's new content to a temporary file beside it. Replacements of one file are serialized across
// all threads and processes.
class file_replacement {
public:
    // Waits for the lock. On failure errno is set and the object converts to false.
    explicit file_replacement(const std::string& native_name);
    file_replacement(const file_replacement&) = delete;
    file_replacement& operator=(const file_replacement&) = delete;
    ~file_replacement();
    explicit operator bool() const { return static_cast<bool>(temporary_); }

    // Returns the current content, or nullopt with errno set if it cannot be read.
    std::optional<std::string> read_old() const;

    // Writes the content and renames it over the old file, whose open handles stay valid. The new file gets
    // the old one's permissions and, where permitted, its owner. Returns false on failure.
    bool finish(std::string_view content);

private:
    std::string name_; // with symbolic links resolved
    std::string temporary_name_;
    unique_descriptor temporary_;
    bool finished_ = false;
};

// Returns the file's content, or nullopt with errno set if it cannot be read.
std::optional<std::string> read_native_file(const std::string& native_name);

} // namespace platform
