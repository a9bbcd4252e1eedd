#pragma once

#include "sync_engine/session/texts/locale_module.h"
#include "sync_engine/state/cache/cache_file_mgr.h"
#include "sync_engine/state/changes/disk_view.h"
#include "sync_engine/state/file_errors.h"
#include "sync_engine/state/tree/file_node.h"

namespace halvesta {

// What has become of a path that was to be cleared, and so what its caller does next.
enum class clear_result {
    // The path was free a moment ago. What is installed there must still replace nothing.
    missing,     // nothing was there
    removed,     // it was what the service knows, and is gone
    moved_aside, // it is the user's own, and lies beside its old place under a conflict name

    // The path is as it was.
    differs,   // it is not what was to be removed: a removal leaves it, an install moves it aside
    not_empty, // the folder holds something of the user's, or something that is not synced
    left_out,  // it is not synced, or lies below such a thing, and must be left alone
    try_later, // it is in use or cannot be examined, or the root is missing; the reason is in the log
    refused,   // the system does not let it be changed, as in a read-only folder; the reason is in the log
};

constexpr bool is_path_free(clear_result result) {
    return result <= clear_result::moved_aside;
}

// Clears paths of the sync folder for changes that were made elsewhere: removals, and new versions of files.
//
// It never deletes nor replaces a file, whatever other programs do meanwhile: a program that saves at any
// moment finds its file in the old place or beside it, and what the engine itself removes stays among the
// kept copies. Call guarded_folder::flush before the results are recorded.
//
// Paths are as the service names them. Frame thread only.
class path_clearer {
public:
    path_clearer(guarded_folder& root, cache_file_mgr& cache, const locale_module& locale)
        : root_(root), cache_(cache), locale_(locale) {}

    // Moves a file to the kept copies if it is the synced version, which the service knows. While another
    // program has it open for writing it stays, because what is written later would be lost with it.
    clear_result keep_copy(const file_node& node);

    // Gives a file or folder a conflict name, whatever it contains.
    clear_result move_aside(std::u16string_view path);

    // Removes a folder that is empty but for plain files that are never synced. Those go to the kept copies
    // too: one may be the half of an editor's save.
    clear_result remove_local_folder(std::u16string_view path);

private:
    // Clears what stands at a local path.
    using clear_action = std::function<clear_result(const disk_view::sight& now, const file_path& local)>;

    clear_result clear(std::u16string_view path, const clear_action& action);
    bool move_to_conflict_name(const file_path& from, const file_path& original);
    clear_result return_to_user(const file_path& kept, const file_path& original);

    guarded_folder& root_;
    cache_file_mgr& cache_;
    const locale_module& locale_;
    path_failure_log failures_;
};

// Returns true if this is what the service knows of the path: its node is synced, and the disk shows a plain
// file of the node's size and times.
bool is_synced_version(const file_node& node, const disk_view::sight& now);

// Returns true if it may be that with other times, which its content will tell. Look at the path then,
// unless its node is in doubt already, and try again later.
bool may_be_synced_version(const file_node& node, const disk_view::sight& now);

} // namespace halvesta
