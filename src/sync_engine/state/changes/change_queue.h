#pragma once

#include "sync_engine/state/changes/change_record.h"
#include "sync_engine/state/paths/sync_folder.h"

#include <functional>
#include <mutex>
#include <span>
#include <unordered_map>

namespace halvesta {

// The changes that the watcher has noticed, one record a path. It holds back a file that is being written,
// which is reported once a second and when it is closed, and one that another program has locked.
//
// One thread passes them on; any thread may add and count.
class change_queue {
public:
    enum class urgency { ready, being_written };

    explicit change_queue(const sync_folder& folder) : folder_(folder) {}

    // Adds a record, or merges it with the one that the path has.
    void push(change_record record, urgency when = urgency::ready);
    // Takes out the records that need not be held back any longer. They count until on_ready has got them.
    void pass_on(const std::function<void(std::vector<change_record>)>& on_ready);
    std::size_t count() const;

private:
    struct held {
        bool is_written = false;
        std::uint64_t due = 0; // a tick; 0 if it is ready
    };

    std::vector<change_record> take_due(std::uint64_t now);
    void put_back(std::span<const change_record> locked, std::uint64_t due);
    bool is_locked(const std::u16string& path) const;

    const sync_folder& folder_;
    mutable std::mutex lock_;
    std::unordered_map<std::u16string, held> records_; // by path
    std::size_t taken_ = 0;                            // records that pass_on has just taken out
};

} // namespace halvesta
