/*
 * Carries hash requests from the frame thread to a hashing thread and their results back. Each job
 * is entered in pending_, which only the frame thread touches, and in queue_, which both threads
 * share under a lock. The hashing thread takes jobs in order, holds back the hashed ones in held_,
 * flushes them together and posts them; failures are posted at once and may overtake them. A
 * result is passed on only if its job is still in pending_, which is how cancelled ones vanish.
 */
#include "sync_engine/state/hashing/file_hashing_handler.h"

#include "plugin_support/framework_client/frame_thread.h"
#include "sync_engine/state/hashing/file_hasher.h"
#include "sync_engine/state/hashing/flush_hashed.h"

#include <algorithm>
#include <array>

namespace halvesta {
namespace {

// Hashed files are held back until there are this many, or nothing new has been started for a while, or the
// last ones were posted long ago.
constexpr std::size_t max_held = 50;
constexpr std::uint32_t quiet_time = 1000;
// Under a steady stream of requests the quiet time never comes, so this limit bounds the wait when
// files are too slow to reach 50.
constexpr std::uint32_t max_hold_time = 5000;

} // namespace

FileHashingHandler::FileHashingHandler(const sync_folder& folder, result_callback on_results)
    : folder_(folder), on_results_(std::move(on_results)) {}

FileHashingHandler::~FileHashingHandler() {
    // The thread uses the queue, the held jobs and the mailbox, so it must end before these
    // members are destroyed.
    stop_and_wait();
}

void FileHashingHandler::add_requests(std::vector<hash_request> requests) {
    debug_assert(plugin_support::in_frame_thread());
    std::vector<job_ptr> added;
    added.reserve(requests.size());
    for (hash_request& request : requests) {
        const job_ptr& made = added.emplace_back(std::make_shared<job>());
        made->result.request = std::move(request);
        // The key is read from the job because the request has been moved there. The map allows
        // several jobs for one path, and each gets its own result.
        pending_.emplace(made->result.request.key, made);
    }
    if (is_finished() && !start()) { // too many threads, for now
        for (const job_ptr& failed : added) {
            // These jobs never reach the queue, but they are in pending_, so report accepts them
            // like any other.
            failed->result.code = hash_code::no_memory;
            post({failed});
        }
        return;
    }
    {
        const std::scoped_lock guard(queue_lock_);
        queue_.insert(queue_.end(), added.begin(), added.end());
    }
    // If the thread is busy, the event stays set and its next wait returns at once, so no request
    // is overlooked.
    platform::set_event(queue_event_.get());
}

void FileHashingHandler::cancel(const std::vector<path_key>& keys) {
    debug_assert(plugin_support::in_frame_thread());
    for (const path_key& key : keys) {
        const auto [first, last] = pending_.equal_range(key);
        // The flag spares the thread the work; the removal from pending_ makes report drop a
        // result that is already on its way. The job stays in queue_ until the thread takes it and
        // skips it.
        for (auto found = first; found != last; ++found) found->second->is_cancelled = true;
        pending_.erase(first, last);
    }
}

void FileHashingHandler::clear() {
    for (const auto& [key, job] : pending_) job->is_cancelled = true;
    pending_.clear();
}

void FileHashingHandler::report(const std::vector<job_ptr>& done) {
    std::vector<hash_result> results;
    for (const job_ptr& job : done)
        if (remove_pending(job)) results.push_back(std::move(job->result));
    if (!results.empty()) on_results_(std::move(results));
}

// Returns false if the job was cancelled.
bool FileHashingHandler::remove_pending(const job_ptr& reported) {
    const auto [first, last] = pending_.equal_range(reported->result.request.key);
    // The key alone is not enough: if a path was cancelled and requested again, the late result of
    // the first job must not remove the entry of the second.
    const auto found = std::find_if(first, last, [&](const auto& entry) { return entry.second == reported; });
    if (found == last) return false;
    pending_.erase(found);
    return true;
}

void FileHashingHandler::run() {
    file_hasher hasher(folder_);
    last_taken_ = last_posted_ = platform::tick();
    while (!is_stopping()) {
        post_held_if_due();
        if (const job_ptr next = take_next()) {
            if (!next->is_cancelled) hash(hasher, next);
        } else {
            const std::array events{stop_event(), queue_event_.get()};
            // While files are held, the wait ends after 1000 ticks at the latest, so that they are
            // posted even if no further request arrives.
            platform::wait_any(events, held_.empty() ? platform::infinite : quiet_time);
        }
    }
}

// Returns null if nothing is queued.
FileHashingHandler::job_ptr FileHashingHandler::take_next() {
    const std::scoped_lock guard(queue_lock_);
    if (queue_.empty()) return nullptr;
    job_ptr next = std::move(queue_.front());
    queue_.pop_front();
    last_taken_ = platform::tick();
    return next;
}

void FileHashingHandler::hash(file_hasher& hasher, const job_ptr& next) {
    hasher.hash(next->result, [&] {
        post_held_if_due(); // a large file takes long
        return !next->is_cancelled && !is_stopping();
    });
    switch (next->result.code) {
    case hash_code::hashed: held_.push_back(next); break;
    // Either its entry in pending_ is gone or the thread is stopping, so nobody waits for this
    // result.
    case hash_code::cancelled: break;
    default: post({next});
    }
}

bool FileHashingHandler::is_stopping() const {
    return platform::wait(stop_event(), 0) == platform::wait_status::signalled;
}

void FileHashingHandler::post_held_if_due() {
    if (held_.empty()) return;
    const std::uint32_t now = platform::tick();
    // Unsigned differences stay right when the 32-bit tick wraps: from 4294967000 to 704 they give
    // 1000, which is no longer below quiet_time.
    if (held_.size() < max_held && now - last_taken_ < quiet_time && now - last_posted_ < max_hold_time)
        return;
    std::vector<hash_result*> hashed;
    for (const job_ptr& held : held_) hashed.push_back(&held->result);
    // False means that the thread is stopping, and then nothing is posted. Files that could not be
    // flushed are posted with the others, as `unreadable`.
    if (!flush_hashed(folder_, hashed, [this] { return !is_stopping(); })) return;
    post(std::exchange(held_, {}));
    // This is the tick from before the flush, so a slow flush counts towards the next 5000.
    last_posted_ = now;
}

void FileHashingHandler::post(std::vector<job_ptr> done) {
    mailbox_.post([this, done = std::move(done)] { report(done); });
}

} // namespace halvesta
