#pragma once

#include "platform/files/folder_watch.h"
#include "plugin_support/base/thread.h"
#include "sync_engine/state/changes/change_queue.h"

#include <functional>

namespace halvesta {

class dirtraverse;

// The thread that reads the notices of the watched folders. It passes on a record for each file that may have
// changed, and lets the scan look at folders that appear and at everything when notices were lost. The scan
// sets the watches.
class directory_watcher final : private plugin_support::thread {
public:
    using record_callback = std::function<void(std::vector<change_record>)>; // called on this thread

    directory_watcher(const sync_folder& folder, platform::folder_watch& watch, dirtraverse& scan,
                      record_callback on_records);
    ~directory_watcher() override { stop_and_wait(); }

    // Returns the number of files that are held back.
    std::size_t pending_count() const { return queue_.count(); }

private:
    void run() override;
    void take_notices();
    void note(const platform::folder_notice& notice);

    const sync_folder& folder_;
    platform::folder_watch& watch_;
    dirtraverse& scan_;
    const record_callback on_records_;
    change_queue queue_;
};

} // namespace halvesta
