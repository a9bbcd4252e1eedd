#pragma once

#include "sync_engine/base/files/file_path.h"

#include <cstdint>

namespace halvesta {

// Whether the disk with the account's databases is too full for them. It is so from their failure on until it
// has clearly more room than then, since files of other programs come and go. Frame thread only.
class database_disk {
public:
    bool is_full() const { return room_needed_ > 0; }
    const file_path& folder() const { return folder_; } // of the databases that have failed first

    void note_full(const file_path& folder);
    // Looks at the disk if it was full. Returns true if it no longer is.
    bool has_room_again();

private:
    file_path folder_;
    std::uint64_t room_needed_ = 0; // in bytes
};

} // namespace halvesta
