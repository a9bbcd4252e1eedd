// Puts a new file in the place of an old one. For this layer's own sources only.
#pragma once

#include "platform/internal/descriptor.h"

#include <optional>
#include <string>
#include <string_view>

namespace platform {

// The next content of a file, written beside it. Only one is under way for a file at a time, in all threads
// and processes: others wait for their turn.
class file_replacement {
public:
    // Errors are left in errno, and the object is then good for nothing.
    explicit file_replacement(const std::string& native_name);
    file_replacement(const file_replacement&) = delete;
    file_replacement& operator=(const file_replacement&) = delete;
    ~file_replacement();
    explicit operator bool() const { return static_cast<bool>(beside_); }

    // The content to be replaced. Nothing, with errno set, when it cannot be read.
    std::optional<std::string> read_old() const;

    // Whoever has the old file open keeps it. The new one takes over its mode, and its owner where we may.
    bool finish(std::string_view content);

private:
    std::string name_; // behind all links
    std::string beside_name_;
    unique_descriptor beside_;
    bool finished_ = false;
};

// Nothing, with errno set, when the file cannot be read.
std::optional<std::string> read_native_file(const std::string& native_name);

} // namespace platform
