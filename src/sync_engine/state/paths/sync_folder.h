#pragma once

#include "platform/files/path.h"
#include "sync_engine/base/files/file_path.h"

namespace halvesta {

// The folder that is kept in step, and the translation between local paths and those of the service. It never
// changes, so any thread may use it.
class sync_folder {
public:
    explicit sync_folder(const file_path& root) : root_(root.strip_trailing_separators()) {}

    const file_path& root() const { return root_; }
    // Returns the path of the engine's own folder in it.
    file_path cache_folder() const;
    // Returns true for that folder and all paths in it.
    bool is_in_cache(const file_path& local_path) const;

    // Returns the local path for one of the service's: "/docs/a.txt", or "/" for the root.
    file_path make_local_path(std::u16string_view server_path) const;
    // Returns the service's path for the root or a path below it, in whatever case of A to Z.
    std::u16string to_server_path(const file_path& local_path) const;

    // Returns a path below the root for a call that must not leave the folder: the root itself may lie behind
    // links, but none below it is followed. Others may be able to put one there at any moment.
    platform::path_argument without_links(const file_path& local_path) const;
    platform::path_argument without_links(std::u16string_view server_path) const {
        return without_links(make_local_path(server_path));
    }
    // Returns the same for a call that may bring content into the cache folder. Others may be able to put a
    // folder of their own in the place of that or of one in it: the call does not enter such a folder either.
    platform::path_argument without_strangers(const file_path& local_path) const;

private:
    const file_path root_;
};

} // namespace halvesta
