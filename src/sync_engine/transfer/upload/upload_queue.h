#pragma once

#include "sync_engine/state/tree/file_tree.h"
#include "sync_engine/transfer/upload/upload_file.h"

#include <deque>
#include <string_view>

namespace halvesta {

// The files to upload, and how their states follow each other.
//
// Of the files with the same content only one is uploaded. The others are duplicates until it is done, and
// one of them takes its place when it is held or removed. A queued version may be outdated: whoever works on
// a file asks for its node first, and removes the file if it has none.
class upload_queue {
public:
    explicit upload_queue(const file_tree& tree) : tree_(tree) {}

    const upload_table<upload_file>& files() const { return files_; }
    upload_file* find(const path_key& key) { return files_.find(key); }

    // Queues the version that is pending and hashed at this path, which must not be queued yet. Does nothing
    // if there is none.
    void add(const path_key& key);
    void remove(upload_file& file);
    void clear();

    // Returns the file's node, or null if that no longer describes the queued version.
    const file_node* find_node(const upload_file& file) const;

    // Sets `checking`, or a state in which one of the file's chunks is to be sent.
    void set_state(upload_file& file, upload_state next);
    // Sets one of the states `held` and `over_quota`, for 30 seconds.
    void hold(upload_file& file, upload_state reason);
    // Queues what has been held for long enough. What could not be read or sent is checked again.
    void release_held();
    // Queues what the account had no room for.
    void release_over_quota();
    // Marks the file and its duplicates as done, and returns them.
    std::vector<uploaded_file> finish(upload_file& file);

    // Asserts what holds between two calls. It looks at the whole queue.
    void check_lists() const;

private:
    struct hold_entry {
        path_key key;
        std::uint32_t since;
    };

    // Makes the file the one that is uploaded for its content, or else a duplicate.
    void enter(upload_file& file, upload_state unless_duplicate);
    // Lets a duplicate take the file's place, if it had one.
    void leave(upload_file& file);
    // Removes a file with this content from the duplicates and returns it, or null if there is none.
    upload_file* take_duplicate(std::string_view gcid);
    void release(upload_file& file);
    bool is_uploaded_first(const upload_file& file) const;
    bool wakes_all_that_wait() const;

    const file_tree& tree_;
    upload_table<upload_file> files_;
    std::deque<hold_entry> held_; // the oldest first; some are void, since their files have moved on
    // Both by content id, which is a view into the file's own.
    std::unordered_map<std::string_view, upload_file*> uploaded_first_;
    std::set<std::pair<std::string_view, upload_file*>> duplicates_;
};

} // namespace halvesta
