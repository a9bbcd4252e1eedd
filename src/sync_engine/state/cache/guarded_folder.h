#pragma once

#include "platform/files/file.h"
#include "sync_engine/state/file_errors.h"
#include "sync_engine/state/paths/path_filter.h"
#include "sync_engine/state/paths/sync_folder.h"

#include <functional>
#include <map>
#include <set>

namespace halvesta {

// Creates and moves files in the sync folder on behalf of the service, and only while its root is there. The
// root itself is never created: made anew, it would pass for one whose files the user has deleted.
//
// No link below the root is followed, also if it takes the place of a folder during a call. The call then
// fails with name_unresolvable, and may succeed later.
//
// Every call fails with path_not_found while the root is missing. Frame thread only.
class guarded_folder {
public:
    // Called with a folder, as the service names it, whose changes cannot be flushed.
    using failure_callback = std::function<void(const std::u16string& folder)>;

    // `is_root_present` is called right before each change.
    guarded_folder(const sync_folder& folder, std::function<bool()> is_root_present,
                   failure_callback on_unflushed)
        : folder_(folder), is_root_present_(std::move(is_root_present)),
          on_unflushed_(std::move(on_unflushed)) {}

    const sync_folder& folder() const { return folder_; }
    bool is_present() const;

    // Creates a folder below the root, and its missing parents, which must not lie below a link. Returns true
    // if the folder exists afterwards, and may_use() it.
    bool create_folders(const file_path& path);
    // Returns false for the cache folder, or a folder in it, if somebody else could read what lies there:
    // only the user's own counts, or what belongs to the owner of the root. Others may have put it in place
    // of the engine's, and even one of the user's that is open to them, so they lose their access.
    bool may_use(const file_path& folder) const;
    // Removes an empty folder.
    bool remove_folder(const file_path& path);
    // Moves a file or folder. An existing target is never replaced, and fails with already_exists.
    bool move(const file_path& from, const file_path& to,
              platform::if_exists existing = platform::if_exists::fail);

    // Blocks until the changes are on the disk, so that they can be recorded. Call it once for a whole batch,
    // and record only the paths that are flushed: a folder may fail, and the next call tries it again.
    // Returns false if the root is missing.
    bool flush();
    // Returns true if no change of this path, as the service names it, or of a folder above it is left to be
    // flushed.
    bool is_flushed(std::u16string_view path) const;
    // Has the next flush include the name of a file or folder that somebody else has made.
    void note_change(const file_path& path);

private:
    bool holds(const file_path& path) const { return folder_.root().is_parent_of(path); }

    const sync_folder& folder_;
    const std::function<bool()> is_root_present_;
    const failure_callback on_unflushed_;
    // The changed paths of each folder, both as the service names them.
    std::map<std::u16string, std::set<std::u16string, std::less<>>, std::less<>> unflushed_;
    path_failure_log failures_;
};

} // namespace halvesta
