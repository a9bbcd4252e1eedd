#pragma once

#include "plugin_support/base/thread.h"
#include "plugin_support/framework_client/frame_mailbox.h"
#include "sync_engine/state/hashing/hash_request.h"
#include "sync_engine/state/paths/sync_folder.h"

#include <atomic>
#include <deque>
#include <map>
#include <mutex>

namespace halvesta {

class file_hasher;

// Computes the content ids of files on a thread of its own, in the order in which they are added, and puts
// files and folders on the disk before it reports them. Frame thread only.
class FileHashingHandler : private plugin_support::thread {
public:
    // `on_results` is called on the frame thread: with many hashed files at once, or with one that has
    // failed.
    using result_callback = std::function<void(std::vector<hash_result>)>;
    FileHashingHandler(const sync_folder& folder, result_callback on_results);
    ~FileHashingHandler() override; // drops what is queued, and results on their way

    void add_requests(std::vector<hash_request> requests);
    // Drops the requests of these paths, also the one that is being hashed and results on their way.
    void cancel(const std::vector<path_key>& keys);

    void clear(); // cancels all

    // Returns the number of files that are queued, being hashed, or hashed and not reported yet.
    std::size_t pending_count() const { return pending_.size(); }
    bool is_idle() const { return pending_count() == 0; }

private:
    // A request on its way through the queue and the hashing thread, and back with its result. Only one
    // thread at a time has it, except for the flag.
    struct job {
        hash_result result;
        std::atomic<bool> is_cancelled = false; // so that the thread does not hash it in vain
    };
    using job_ptr = std::shared_ptr<job>;

    void report(const std::vector<job_ptr>& done);
    bool remove_pending(const job_ptr& reported);

    // The hashing thread.
    void run() override;
    job_ptr take_next();
    void hash(file_hasher& hasher, const job_ptr& next);
    bool is_stopping() const;
    void post_held_if_due();
    void post(std::vector<job_ptr> done);

    const sync_folder& folder_;
    const result_callback on_results_;
    std::multimap<path_key, job_ptr> pending_; // all that will be reported

    std::mutex queue_lock_;
    std::deque<job_ptr> queue_;
    const platform::unique_handle queue_event_ = platform::create_event(platform::reset::automatic);

    // The hashing thread's own.
    std::vector<job_ptr> held_; // hashed, to be flushed and posted together
    std::uint32_t last_taken_ = 0;
    std::uint32_t last_posted_ = 0;

    const plugin_support::frame_mailbox mailbox_;
};

} // namespace halvesta
