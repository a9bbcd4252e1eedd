#pragma once

#include "platform/threads/clock.h"
#include "plugin_support/base/failure_log.h"
#include "plugin_support/framework_client/timeout_handler.h"
#include "sync_engine/state/cache/guarded_folder.h"
#include "sync_engine/state/cache/old_versions.h"

#include <optional>
#include <vector>

namespace halvesta {

// Returns the name of a day's folder: "20130331".
std::string day_name(const platform::calendar_time& day);

// Returns how much is lacking until a tenth of the folder's disk, or 5 GB, is free, once `size` more bytes
// are used. Any thread may call it.
std::uint64_t lacking_space(const file_path& folder, std::uint64_t size = 0);

// Keeps the local files that had to make room for changes made elsewhere, for 30 days. They lie below the
// sync root, in ".norvek.cache\.delete\20130331\ab\yz\" with the first and the last byte of the content id,
// and are named "<content id>_<own name>". The file "cache.log" of each day says where they came from.
//
// Nothing in there is ever replaced. Only where the disk has too little room, old versions go earlier: copies
// of which a newer one of the same path is kept. Frame thread only.
class cache_file_mgr : private plugin_support::timeout_handler {
public:
    explicit cache_file_mgr(guarded_folder& root) : root_(root) {}

    // Cleans up, now and then once a day, and looks at the disk's free space every minute.
    void start();

    // Moves a file here, whatever it contains by now. Returns its new path, or an empty one with the reason
    // in last_error().
    file_path keep_copy(const file_path& file, std::string_view content_id);

    // Returns the copies that were kept under this content id, those of the oldest day first. Their contents
    // must be verified: a program may have written to them.
    std::vector<file_path> copies_of(std::string_view content_id) const;

    // Deletes what was kept 30 days ago or earlier. A folder that cannot be deleted is left for the next
    // time, as are all later ones.
    void clean_up(platform::file_time now = platform::current_file_time());

    // Makes room for a file that did not fit: deletes old versions, the oldest first, and no more than it
    // takes. Returns true if the file may fit now. If it never will, nothing is deleted.
    bool make_room(std::uint64_t size);
    // Deletes old versions, the oldest first, while there is lacking_space.
    void keep_disk_free();

private:
    void on_timeout(std::uint32_t timer_id) override;

    std::vector<old_version> old_versions(std::uint64_t bytes);
    bool has_room_for(std::uint64_t size) const;
    bool delete_oldest(const std::vector<old_version>& versions, std::uint64_t bytes);

    file_path delete_folder() const;
    std::vector<file_path> day_folders() const; // the oldest first
    void append_log_line(const file_path& day, const file_path& source, const file_path& kept,
                         std::string_view id, platform::file_time time);

    guarded_folder& root_;
    int hours_since_clean_up_ = 0;
    bool may_have_old_versions_ = true;          // false from a search without result until a copy is kept
    std::optional<std::uint64_t> last_deletion_; // the tick at which an old version was deleted
    // Of the last copy whose own name was taken. Counting on keeps the search for a free one short.
    unsigned name_number_ = 1;
    plugin_support::failure_log log_failures_{"writing cache.log"};
};

} // namespace halvesta
