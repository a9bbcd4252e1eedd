#pragma once

#include "sync_engine/state/changes/busy_files.h"
#include "sync_engine/state/changes/change_record.h"
#include "sync_engine/state/changes/disk_view.h"
#include "sync_engine/state/tree/sync_state.h"

#include <deque>
#include <functional>

namespace halvesta {

// Decides which records are changes, and stores these in the states of their paths. The rules:
//
// - What is certainly gone is removed, after all nodes below it.
// - What is left out or cannot be examined stays as it is.
// - What is there has changed, unless is_change() says otherwise. If it is a file, the nodes below it are
//   removed first.
// - A file that a program keeps writing may have to wait; busy_files tells for how long.
//
// It works in slices, so that a large tree does not hold up the frame thread. Frame thread only.
class change_classifier {
public:
    // What one slice has found. Its records all came from scans, or all from notices.
    struct outcome {
        bool is_root_missing = false; // then nothing was stored, and the records are kept
        bool is_scanned = false;
        std::vector<path_key> changed; // what is below a removed folder comes before it
        std::u16string left_out;       // the first path that is, or empty
        // To be looked at again later: what cannot be examined, and what something left out hides, such as a
        // volume that is mounted over a folder. It may be back without a notice, and its change still wait.
        std::vector<std::u16string> unknown;
        // Folders that notices have led to, and whose content is still to be scanned. Each may have been
        // hidden until now, by a name that differs only in case.
        std::vector<std::u16string> folders;
    };
    // Returns true if the folder at the root's path is the root. It is called once all has been looked at.
    using root_check = std::function<bool()>;
    // Called with paths whose earlier change still waits, before the new one is stored.
    using overtaken_callback = std::function<void(const std::vector<path_key>&)>;

    change_classifier(const sync_folder& folder, sync_state& state, root_check is_root_known,
                      overtaken_callback on_overtaken);

    void add(std::vector<change_record> records);
    // Adds what had to wait, unless there is still something else to classify.
    void add_waiting();
    std::size_t pending_count() const { return records_.size(); }
    std::size_t waiting_count() const { return busy_.count(); }
    outcome classify_slice();

private:
    struct task : change_record {
        bool is_content_done = false; // the nodes below it have been examined
    };
    // Where a path is in the tree.
    struct place {
        // In the case of the nodes. So it does not lead into a folder that is hidden by another name.
        std::u16string path;
        path_key key;
        const file_node* node = nullptr;
    };
    struct slice;

    place find_place(std::u16string_view path) const;
    bool examine(task next, slice& now);
    bool put_content_first(const file_node& node, task& next, const slice& now);
    std::vector<task> find_content(const file_node& node, const slice& now) const;
    void confirm_removals(slice& now) const;
    void store(slice& now);

    const sync_folder& folder_;
    sync_state& state_;
    const root_check is_root_known_;
    const overtaken_callback on_overtaken_;
    std::deque<task> records_;
    busy_files busy_;
};

} // namespace halvesta
