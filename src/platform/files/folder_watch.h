// Learning what changes in folders.
#pragma once

#include "platform/handle.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// One thing that has happened to an entry of a watched folder. It may be out of date when it is read, so it
// only says where to look.
struct folder_notice {
    enum class change {
        appeared, // was created or moved here
        vanished, // was deleted or moved away
        written,  // a file's content was written, or its last-write time alone was set
        closed,   // a file that was open for writing was closed
        touched,  // times or permissions were set
        lost,     // notices were lost; anything may have changed
    };
    change what;
    std::string path; // the folder's path as given to add(), `\` and the entry's name; empty for `lost`
    bool is_folder = false;
    std::string old_path; // of something that appeared by a rename: its old path, if that folder was watched
};

// Reports what happens to the entries of folders. Each folder is watched by itself, without what lies deeper.
// Names that the system cannot represent give no notice.
//
// To miss nothing, add a folder before listing it, and its parent before it. Whenever a folder has appeared,
// do so again with all below it, even if it was added before: a folder that vanished is no longer watched,
// nor is anything below it. After `lost`, remove the topmost folder and start again.
class folder_watch {
public:
    enum class if_link { refuse, follow };

    // If the system has no more queues for notices, event() is handle::none and add() always fails.
    folder_watch();
    ~folder_watch();

    // take() may be called from one thread at a time, the others from any. Paths are compared as written.

    // Watches a folder. Fails with too_many_open_files if the system allows no more watches, with
    // path_not_found if it is not a folder, and with file_not_found or path_not_found if it is missing.
    bool add(std::string_view folder, if_link its_path = if_link::refuse);
    // Returns true if there is a folder at this path that is not the one that was added, as after its volume
    // was mounted anew. Nothing reports what happens in it until it is added.
    bool is_replaced(std::string_view folder, if_link its_path = if_link::refuse);
    // Ends the watches of a folder and of all below it.
    void remove(std::string_view folder);

    // Can be waited for like a manual event that is set while notices wait. take() may still return none.
    handle event() const;
    // Returns the notices that wait, oldest first. Repeated ones of a path may be merged.
    std::vector<folder_notice> take();

private:
    class watch_queue;

    std::shared_ptr<watch_queue> queue_; // null if the system had none
    unique_handle event_;
};

} // namespace platform
