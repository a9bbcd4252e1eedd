#pragma once

#include "sync_engine/state/cache/guarded_folder.h"

#include <string>
#include <vector>

namespace halvesta {

// The engine's own folder in the sync root, as the place of all files on their way to their paths: finished
// and unfinished downloads, named after their contents, and copies of local files. Frame thread only.
class spare_folder {
public:
    explicit spare_folder(guarded_folder& root) : root_(root) {}

    // Creates the folder if it is missing. Returns false if that fails, if the root is missing, or if
    // something else has its name: a link might lead to the user's files.
    bool prepare();

    file_path download_path(const std::string& gcid) const;
    // Returns a path that was never returned before in this run.
    file_path new_copy_path();

    // Deletes what the engine has left in it, but the files that belong to these contents or are one of these
    // files. Returns true if there was nothing to delete.
    bool delete_others(const std::vector<std::string>& gcids, const std::vector<file_path>& files);

private:
    file_path path() const;

    guarded_folder& root_;
    std::uint64_t copies_ = 0;
};

} // namespace halvesta
