#pragma once

#include "sync_engine/state/paths/sync_folder.h"
#include "sync_engine/state/stores/sync_database.h"

namespace halvesta {

// Tells whether the folder at the sync root's path is the one that the journal describes. Any other folder
// lacks the user's files, or holds old ones, and what is missing there must not be removed from the service.
//
// The folder is known by the time of its creation, which the journal's store keeps. Where the file system
// keeps no such time, the cache folder inside has to do. To take a folder is to make the cache folder in it
// and to store that time. An encrypted folder whose key is missing is never known, since none of its names
// can be found.
class sync_root {
public:
    enum class finding {
        known,   // the folder that the journal describes, however empty it is
        taken,   // a folder that is the root from now on; the journal is empty
        missing, // neither: nothing may be created, recorded or committed
    };

    sync_root(const sync_folder& folder, SyncDatabase& database) : folder_(folder), database_(database) {}

    // Looks at the disk, and changes nothing. Returns false while no account is open.
    bool is_known() const;
    // Takes the folder if the journal is empty. When syncing just starts, it also takes a copy of the root,
    // whose age nobody knows, and has the journal emptied for that.
    finding check(bool is_starting);

private:
    bool has_cache_folder() const;
    bool forget_journal();
    bool take();

    const sync_folder& folder_;
    SyncDatabase& database_;
};

} // namespace halvesta
