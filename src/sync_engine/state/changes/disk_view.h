#pragma once

#include "platform/files/former_names.h"
#include "sync_engine/base/files/file_util.h"
#include "sync_engine/state/paths/sync_folder.h"

#include <map>

namespace halvesta {

// What stands at a path of the sync folder.
enum class presence {
    missing, // certainly nothing
    file,
    folder,
    ignored,  // it or a folder above it has a name that is never synced
    left_out, // something else that is not synced, or below such a thing
    unknown,  // it cannot be examined just now
};

// Examines paths of the sync folder, which are given as the service names them. Nothing is followed or opened
// that is not synced: links, mount points, what is neither file nor folder, and paths that another client
// could not have.
//
// It examines each path only once. So its answers agree with each other: nothing exists in a missing folder.
// It serves for one batch of paths and is then thrown away.
class disk_view {
public:
    struct sight {
        presence what;
        file_util::file_info info; // of a file or folder
    };

    explicit disk_view(const sync_folder& folder) : folder_(folder) {}

    const sight& look(std::u16string_view path);

private:
    sight examine(std::u16string_view path);

    const sync_folder& folder_;
    std::map<std::u16string, sight, std::less<>> seen_;
    platform::former_names former_names_;
};

// Returns true for what is left out, whatever its name: a link, a mount point, and what is neither file nor
// folder.
inline bool is_left_out(const platform::file_info& info) {
    return info.is_link() || info.is_special || info.is_mount_point;
}

} // namespace halvesta
