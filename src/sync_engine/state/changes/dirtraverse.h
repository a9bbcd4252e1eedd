#pragma once

#include "platform/files/directory.h"
#include "platform/files/folder_watch.h"
#include "plugin_support/base/thread.h"
#include "sync_engine/state/changes/change_record.h"
#include "sync_engine/state/paths/sync_folder.h"
#include "sync_engine/state/tree/sync_state.h"

#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <set>

namespace halvesta {

// Something that a scan cannot sync. The path is that of the file or folder itself, except for `unnameable`.
enum class scan_problem {
    left_out,
    unnameable, // a name in this folder that the system cannot represent
    unreadable, // a folder
    unwatched,  // a folder, because the system allows no more watches
};

// Receives what a scan finds, on the thread of the scan.
class scan_listener {
public:
    virtual void on_records(std::vector<change_record> records) = 0;
    virtual void on_problem(scan_problem what, const std::u16string& path) = 0;
    // This folder was unreadable, and no longer is.
    virtual void on_readable(const std::u16string& path) = 0;
    // The journal is in the tree, with these local changes that still wait. nullopt if its account was
    // closed before all was read.
    virtual void on_loaded(std::optional<std::vector<path_key>> waiting) = 0;
    // Everything was scanned, as far as it can be.
    virtual void on_scan_done() = 0;

protected:
    ~scan_listener() = default;
};

// The thread that compares folders with the path tree. It walks down from each folder that it is given, sets
// a watch on every folder before it lists it, and reports what differs. It enters neither links nor mount
// points nor anything else that is not synced.
//
// Each scan reports only the first problem of a kind, but every folder that has become unreadable. Folders
// that cannot be watched or read are remembered for scan_unwatched(), and so is the root of a volume that
// others may change. Any thread may ask for a scan.
class dirtraverse final : private plugin_support::thread {
public:
    dirtraverse(const sync_folder& folder, SyncDatabase& database, sync_state& state,
                platform::folder_watch& watch, scan_listener& listener);
    ~dirtraverse() override { stop_and_wait(); }

    // Loads the journal into the tree, which must be unused so far.
    void load_journal();
    // Scans everything, and sets all watches anew.
    void scan_all();
    // Scans what stands at this path. If it was renamed, all files in it count as written.
    void scan(std::u16string path, bool is_renamed = false);
    // Scans this folder if it has become unreadable, or readable again: its permissions may have changed.
    void check_access(std::u16string path);
    // Scans the folders of which there are no notices. Does nothing if the last scan ended less than its own
    // length ago.
    void scan_unwatched();

    // Returns true from scan_all() until on_scan_done() is called for it.
    bool is_scanning_all() const { return full_scans_ > 0; }
    // Returns the number of scans that are still to be done, without those of scan_unwatched().
    std::size_t pending_count() const { return pending_; }

private:
    enum class task { load, scan_all, scan, check_access, scan_unwatched };
    struct job {
        task what;
        std::u16string path;
        bool is_renamed = false;
    };
    // A folder of the walk. What lies below one without a watch is scanned again with that.
    struct place {
        std::u16string path;
        bool is_remembered = false;
    };
    struct folder_content;

    void run() override;
    void add(job next);
    std::optional<job> next_job();
    void perform(const job& next);
    void load();
    void walk(const std::u16string& path, bool is_renamed);
    bool is_walking() const { return !places_.empty() || !records_.empty(); }
    bool is_readable(const std::u16string& path) const;
    std::u16string find_unreadable(std::u16string path) const;
    void scan_folder(place folder);
    folder_content read(const std::u16string& folder, const platform::directory_listing& listing);
    void compare(const std::u16string& folder, folder_content& content);
    void report(std::u16string path);
    void flush();
    void note_problem(scan_problem what, const std::u16string& path);
    void note_access(const std::u16string& path, bool is_readable);
    bool is_stopping() const { return platform::wait(stop_event(), 0) == platform::wait_status::signalled; }
    void pause_between_items();

    const sync_folder& folder_;
    SyncDatabase& database_;
    sync_state& state_;
    platform::folder_watch& watch_;
    scan_listener& listener_;

    std::mutex lock_; // of the next two
    std::deque<job> jobs_;
    std::map<std::pair<task, std::u16string_view>, job*> waiting_; // the same ones, each path once for a task
    const platform::unique_handle wake_ = platform::create_event(platform::reset::automatic);
    std::atomic<std::size_t> pending_ = 0;
    std::atomic<std::size_t> full_scans_ = 0;

    // The thread's own.
    std::set<std::u16string> later_;      // what scan_unwatched() asks for
    std::set<std::u16string> unreadable_; // folders that were, when they were looked at last
    std::uint64_t unwatched_due_ = 0;     // the tick from which on that may be scanned

    // The scan under way.
    std::vector<place> places_; // still to be listed; the last one comes next
    std::vector<change_record> records_;
    std::set<scan_problem> problems_;
    bool is_renamed_ = false;
    int items_ = 0; // since the last pause
};

} // namespace halvesta
