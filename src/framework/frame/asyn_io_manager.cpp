#include "framework/frame/asyn_io_manager.h"

namespace framework {

// Ends the loop when its turn comes: what was queued before it is still delivered.
class asyn_io_manager::quit_operation final : public completion {
public:
    explicit quit_operation(asyn_io_manager& manager) : manager_(manager) {}

    void complete() override { manager_.quit_ = true; }
    void abandon() override {}

private:
    asyn_io_manager& manager_;
};

bool asyn_io_manager::start(frame_plugin& notices) {
    notices_ = &notices;
    quit_ = false;
    return thread::start();
}

void asyn_io_manager::stop() {
    if (is_finished()) return;
    quit_operation quit(*this);
    post(quit);
    platform::wait(handle());
}

void asyn_io_manager::run() {
    notices_->on_frame_start();
    while (!quit_) {
        const std::uint32_t wait = timers_.fire_first();
        if (platform::io_request* const back = queue_.take(wait)) static_cast<completion*>(back)->complete();
    }
    notices_->on_loop_leave();
    notices_->on_frame_stop();
    timers_.forget_all();
}

// Other threads may go on posting meanwhile, so there has to be an end mark.
void asyn_io_manager::drop_queue() {
    quit_operation end(*this);
    post(end);
    while (platform::io_request* const back = queue_.take(platform::infinite)) {
        if (back == &end) return;
        static_cast<completion*>(back)->abandon();
    }
}

} // namespace framework
