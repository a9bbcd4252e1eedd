#pragma once

#include "plugin_support/base/thread.h"
#include "plugin_support/framework_client/frame_mailbox.h"

#include <deque>
#include <memory>
#include <mutex>
#include <optional>

namespace halvesta {

// Runs jobs one after another on a thread of its own, and reports each on the frame thread. Frame thread
// only.
class background_worker final : private plugin_support::thread {
public:
    // Returns what is to be done on the frame thread when the job has ended.
    using job = std::function<std::function<void()>()>;

    background_worker() = default;
    ~background_worker() override; // waits for the running job, and drops all others

    // Queues a job. Neither it nor its report runs after `token` has expired. It must not throw.
    void add(std::weak_ptr<const void> token, job added);

private:
    struct entry {
        std::weak_ptr<const void> token;
        job work;
    };

    void run() override;
    void process_all();
    std::optional<entry> take_next();
    void process(entry next) const;

    const platform::unique_handle queued_event_ = platform::create_event(platform::reset::automatic);
    std::mutex queue_lock_;
    std::deque<entry> queue_;
    const plugin_support::frame_mailbox reports_;
};

} // namespace halvesta
