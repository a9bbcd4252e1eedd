#pragma once

#include "sync_engine/state/cache/path_clearer.h"
#include "sync_engine/state/tree/file_tree.h"
#include "sync_engine/transfer/download/spare_file.h"

#include <unordered_set>

namespace halvesta {

enum class install_result {
    done,
    try_soon, // the path has just changed, or waits for the removals below it
    failed,   // the reason is in the log
};

// Puts the service's files and folders in their places. Whatever stands there makes room first: the version
// that the service knows goes to the kept copies, and what is the user's own gets a conflict name. Call
// guarded_folder::flush before the results are recorded. Frame thread only.
class path_installer {
public:
    // `look_at` is called for folders that were made again although the user has removed them.
    path_installer(const file_tree& tree, guarded_folder& root, path_clearer& clearer,
                   std::function<void(const path_key&)> look_at)
        : tree_(tree), root_(root), clearer_(clearer), look_at_(std::move(look_at)) {}

    // Creates a folder, and its missing parents.
    install_result make_folder(std::u16string_view path);
    // Moves the spare file to the node's path. It gets the permissions of the file that it replaces, or those
    // of a new one in its folder.
    install_result place_file(const file_node& node, const spare_file& spare);

    // Returns true if this path was put in place, and not there already. The next call returns false.
    bool take_placed(const path_key& key) { return placed_.erase(key) > 0; }
    void forget_placed() { placed_.clear(); }

private:
    disk_view::sight look(std::u16string_view path) const { return disk_view(root_.folder()).look(path); }
    install_result make_room(std::u16string_view path, const disk_view::sight& now);
    install_result wait_for_name(std::u16string_view path);
    install_result fail(std::string_view action, std::u16string_view path);

    const file_tree& tree_;
    guarded_folder& root_;
    path_clearer& clearer_;
    const std::function<void(const path_key&)> look_at_;
    path_failure_log failures_;
    std::unordered_set<path_key, path_key::hash> placed_;
};

} // namespace halvesta
