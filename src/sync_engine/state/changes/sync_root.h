#pragma once

#include "platform/files/file_info.h"
#include "plugin_support/base/failure_log.h"
#include "sync_engine/state/paths/sync_folder.h"
#include "sync_engine/state/stores/sync_database.h"

namespace halvesta {

// Tells whether the folder at the sync root's path is the one that the journal describes. Any other folder
// lacks the user's files, or holds old ones, and what is missing there must not be removed from the service.
//
// To take a folder is to make the cache folder in it, and to store when both were created. Until the user
// chooses or resets the root, no other folder is taken, even while the journal is empty; but see check() for
// copies. The folder is known again
// - by the time of its own creation;
// - if it is a mount point, also by that of its cache folder, since some file systems date their top folder
//   anew at each mount. Whichever time has changed is then stored again;
// - by the presence of the cache folder alone, if it was taken where the file system tells neither time, and
//   still tells none. A time that is told never matches one that was not.
//
// An encrypted folder whose key is missing is never known, since none of its names can be found. A cache
// folder counts only if it belongs to the user or to the owner of the root: others may be able to put one
// there.
class sync_root {
public:
    enum class finding {
        known,   // the folder that was taken, however empty it is
        taken,   // a folder that is the root from now on; the journal is empty
        missing, // neither: nothing may be created, recorded or committed
    };

    sync_root(const sync_folder& folder, SyncDatabase& database) : folder_(folder), database_(database) {}

    // Looks at the disk, and changes nothing. Returns false while no account is open.
    bool is_known() const;
    // Takes the folder if none is taken and the journal is empty. When syncing just starts, it also takes a
    // copy of the root, whose age nobody knows, and has the journal emptied for that.
    finding check(bool is_starting);
    // Closes the cache folder to all other users, if the root is known. It holds old versions of files from
    // folders that they may not enter, and earlier versions of this program left it open.
    void close_cache_folder();
    // Returns true if something else has the cache folder's name, so that it cannot be made.
    bool is_cache_name_taken() const;

private:
    // A folder at the root's path whose names can be found.
    struct sight {
        root_times times;
        bool is_dated; // false if its status has no birth time
    };

    std::optional<sight> look() const;
    bool is_taken(const sight& found) const;
    bool was_taken_earlier(const sight& found) const;
    void keep_current(const root_times& found);
    std::string cache_path() const;
    std::optional<platform::file_info> find_cache_folder() const;
    bool make_cache_folder() const;
    bool take();

    const sync_folder& folder_;
    SyncDatabase& database_;
    plugin_support::failure_log failures_{"making the cache folder"};
};

} // namespace halvesta
