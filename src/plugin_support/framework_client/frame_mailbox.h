#pragma once

#include "plugin_support/framework_client/frame_calls.h"
#include "plugin_support/framework_client/frame_thread.h"

namespace plugin_support {

// Takes the results of worker threads to the frame thread, in the order in which they are posted. Destroying
// it drops those that are still on their way, so its owner needs no other protection. Frame thread only,
// except for post.
class frame_mailbox {
public:
    frame_mailbox() { calls_->set_frame(module_frame); }
    frame_mailbox(const frame_mailbox&) = delete;
    frame_mailbox& operator=(const frame_mailbox&) = delete;
    ~frame_mailbox() {
        debug_assert(in_frame_thread()); // or a call may be using the owner
        calls_->set_frame(nullptr);
    }

    // Runs the call on the frame thread. Once the frame has ended it is dropped.
    void post(std::function<void()> call) const {
        calls_->post([call = std::move(call)] {
            call();
            return S_OK;
        });
    }

private:
    const com_ptr<frame_calls> calls_ = platform::make_object<frame_calls>();
};

} // namespace plugin_support
