// The table of open files and their share modes. Private to the platform layer.
#pragma once

#include "platform/files/internal/file_id.h"

#include <functional>
#include <initializer_list>

namespace platform {

// What a handle does with its file, and what it allows other handles to do; both are file_share bits.
struct file_use {
    std::uint32_t does;
    std::uint32_t allows;
};

// An open file's entry in the table, which enforces all share modes within this process. Other processes see
// a lock on the descriptor: shared for writers that share writing, exclusive for other writers, none for
// readers. An exclusive writer also keeps other processes from deleting and moving the file.
class share_claim {
public:
    share_claim() = default;
    share_claim(const share_claim&) = delete;
    share_claim& operator=(const share_claim&) = delete;
    ~share_claim() { release(); }

    // Enters the file in the table. Returns 0, or sharing_violation if the share modes conflict.
    std::uint32_t take(int descriptor, file_id file, file_use use);
    void release(); // call while the descriptor is still open

private:
    int descriptor_ = -1;
    file_id file_{};
};

// A name relative to a folder's descriptor, or a native path with AT_FDCWD.
struct entry_name {
    int folder;
    const char* name;
};

// Runs `change`, which deletes or moves the files, and returns its result. Returns sharing_violation instead
// if one of them is open without share_delete. No file can be opened in this process meanwhile.
std::uint32_t change_names(std::initializer_list<entry_name> files,
                           const std::function<std::uint32_t()>& change);

} // namespace platform
