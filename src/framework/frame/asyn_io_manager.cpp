#include "framework/frame/asyn_io_manager.h"

#include "framework/frame/ui_forwarder.h"
#include "plugin_support/base/assertion.h"

namespace framework {

// Ends the loop when it is taken from the queue, so that everything queued before it is still delivered.
class asyn_io_manager::quit_operation final : public completion {
public:
    explicit quit_operation(asyn_io_manager& manager) : manager_(manager) {}

    void complete() override { manager_.quit_ = true; }
    void abandon() override {}

private:
    asyn_io_manager& manager_;
};

asyn_io_manager::asyn_io_manager() = default;

asyn_io_manager::~asyn_io_manager() {
    drop_queue();
}

bool asyn_io_manager::start(frame_plugin& plugin) {
    plugin_ = &plugin;
    quit_ = false;
    return mode_ == io_mode::ui ? start_in_ui_thread() : thread::start();
}

bool asyn_io_manager::start_in_ui_thread() {
    auto forwarder = std::make_unique<ui_forwarder>(queue_, timers_);
    if (!forwarder->start()) return false;
    forwarder_ = std::move(forwarder);
    enter_frame();
    forwarder_->resume();
    return true;
}

void asyn_io_manager::stop() {
    if (forwarder_) {
        vorhelm_assert(in_frame_thread());
        forwarder_->stop();
        leave_frame();
    } else if (!is_finished()) {
        debug_assert(!in_frame_thread()); // it would wait for itself
        quit_operation quit(*this);
        post(quit);
        platform::wait(handle());
    }
}

void asyn_io_manager::run() {
    enter_frame();
    while (!quit_) {
        const std::uint32_t wait = timers_.fire_first();
        if (platform::io_request* const taken = queue_.take(wait))
            static_cast<completion*>(taken)->complete();
    }
    leave_frame();
}

void asyn_io_manager::enter_frame() {
    frame_thread_ = platform::current_thread_id();
    plugin_->on_frame_start();
}

void asyn_io_manager::leave_frame() {
    plugin_->on_loop_leave();
    plugin_->on_frame_stop();
    timers_.disarm_all();
    frame_thread_ = 0;
}

// Other threads may keep posting meanwhile, hence the end marker.
void asyn_io_manager::drop_queue() {
    debug_assert(!is_running());
    forwarder_.reset(); // what it holds is older than what is in the queue
    quit_operation end(*this);
    post(end);
    while (platform::io_request* const taken = queue_.take(platform::infinite)) {
        if (taken == &end) return;
        static_cast<completion*>(taken)->abandon();
    }
}

} // namespace framework
