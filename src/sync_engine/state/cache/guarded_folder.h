#pragma once

#include "platform/files/file.h"
#include "sync_engine/state/paths/sync_folder.h"

#include <functional>
#include <map>

namespace halvesta {

// Creates and moves files in the sync folder on behalf of the service, and only while its root is there. The
// root itself is never created: made anew, it would pass for one whose files the user has deleted.
//
// Every call fails with path_not_found while the root is missing. Frame thread only.
class guarded_folder {
public:
    // `is_root_present` is called right before each change.
    guarded_folder(const sync_folder& folder, std::function<bool()> is_root_present)
        : folder_(folder), is_root_present_(std::move(is_root_present)) {}

    const sync_folder& folder() const { return folder_; }
    bool is_present() const;

    // Creates a folder below the root, and its missing parents, which must not lie below a link. Returns true
    // if the folder exists afterwards.
    bool create_folders(const file_path& path);
    // Removes an empty folder.
    bool remove_folder(const file_path& path);
    // Moves a file or folder. An existing target is never replaced, and fails with already_exists.
    bool move(const file_path& from, const file_path& to,
              platform::if_exists existing = platform::if_exists::fail);

    // Blocks until all the changes are on the disk, so that they can be recorded. Call it once for a whole
    // batch; after a failure, the next call tries again.
    bool flush();
    // Has the next flush include the name of a file or folder that somebody else has made.
    void note_change(const file_path& path);

private:
    const sync_folder& folder_;
    const std::function<bool()> is_root_present_;
    std::map<std::u16string, file_path> unflushed_; // the folders with changes, and a changed path in each
};

} // namespace halvesta
