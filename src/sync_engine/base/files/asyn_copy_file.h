#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_frame.h"
#include "interfaces/frame/asyn_io_operation.h"
#include "plugin_support/base/thread.h"
#include "plugin_support/com/lock.h"
#include "sync_engine/base/files/file_path.h"

#include <atomic>
#include <deque>
#include <optional>
#include <utility>
#include <vector>

namespace halvesta {

// Nothing in the program uses this class: make_spare_file() copies files there, on a background_worker.
//
// Copies files one at a time on its own thread. Each request completes an operation, so its owner is notified
// on the frame thread as for any other I/O. The operation's error is 0, a system error, or -1 if the copy was
// cancelled or the target's folder could not be created.
class CAsynCopyFile : private plugin_support::thread {
public:
    explicit CAsynCopyFile(com_ptr<IAsynFrame> frame) : frame_(std::move(frame)) {}
    ~CAsynCopyFile() override; // also cancels queued requests

    // Queues a copy. Returns false, with nothing queued, if a path is not absolute, both are the same or the
    // source is missing. An existing target completes the operation with error 80; missing parent folders are
    // created.
    bool CopyAsync(IAsynIoOperation* operation, const file_path& source, const file_path& target);
    // Queues several copies for one operation, which completes at the first failure.
    bool CopyFilesAsync(IAsynIoOperation* operation, const std::vector<file_path>& sources,
                        const std::vector<file_path>& targets);

    // Cancels the running copy and waits for the thread to end. Queued requests resume with the next request.
    void Stop();
    void cancel_pending();
    bool stop_requested() const;

private:
    struct copy_job {
        com_ptr<IAsynIoOperation> operation;
        std::vector<std::pair<file_path, file_path>> files; // from, to
    };

    void run() override;
    bool ensure_started();
    std::optional<copy_job> dequeue();
    std::int32_t copy_files(const copy_job& job) const;
    void complete_job(const copy_job& job, std::int32_t error) const;

    const com_ptr<IAsynFrame> frame_;
    const platform::unique_handle job_event_ = platform::create_event(platform::reset::automatic);
    std::atomic<bool> cancel_requested_ = false;
    plugin_support::mutex jobs_lock_;
    std::deque<copy_job> jobs_;
};

} // namespace halvesta
