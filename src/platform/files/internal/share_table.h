// Who has which file open, and what they let others do with it meanwhile. For this layer's own sources only.
#pragma once

#include "platform/files/internal/file_id.h"

#include <functional>
#include <initializer_list>

namespace platform {

// What an open file is used for, and what its user puts up with from others: both are bits of file_share.
struct file_use {
    std::uint32_t does;
    std::uint32_t allows;
};

// An open file's place in the table, which holds every share mode inside this process. Other processes see a
// lock on the descriptor: writers that share writing take it shared, the others alone, readers not at all. A
// writer that is alone also keeps other processes from deleting and moving the file.
class share_claim {
public:
    share_claim() = default;
    share_claim(const share_claim&) = delete;
    share_claim& operator=(const share_claim&) = delete;
    ~share_claim() { release(); }

    // 0, or sharing_violation when the use meets somebody who forbids it.
    std::uint32_t take(int descriptor, file_use use);
    void release(); // while the descriptor is still open

private:
    int descriptor_ = -1;
    file_id file_{};
};

// A name in a folder's descriptor, or a native path with AT_FDCWD.
struct entry_name {
    int folder;
    const char* name;
};

// Deletes or moves files: runs the change and returns its result, unless somebody has one of the files open
// and does not share deleting it (sharing_violation). Nobody in this process opens a file meanwhile.
std::uint32_t change_names(std::initializer_list<entry_name> files,
                           const std::function<std::uint32_t()>& change);

} // namespace platform
