#include "plugin_support/base/thread.h"

#include "plugin_support/base/assertion.h"

#include <stdexcept>

namespace plugin_support {

thread::thread() : stop_event_(platform::create_event(platform::reset::manual)) {}

thread::~thread() {
    debug_assert(is_finished());
}

bool thread::start() {
    if (!is_finished())
        throw std::logic_error("last thread not stopped, now startanother thread at one thread obj");
    // Without a stop event the thread could not be stopped.
    if (!platform::reset_event(stop_event())) return false;
    thread_ = platform::start_thread([this] {
        id_ = platform::current_thread_id(); // set before run() can ask for it
        run();
    });
    return static_cast<bool>(thread_);
}

void thread::stop() {
    if (!thread_) throw std::logic_error("try to stop a unstart thread");
    platform::set_event(stop_event());
}

void thread::stop_and_wait() {
    if (!thread_) return;
    debug_assert(!is_current()); // it would wait for itself
    stop();
    platform::wait(handle());
}

bool thread::is_finished() const {
    return !thread_ || platform::wait(handle(), 0) == platform::wait_status::signalled;
}

} // namespace plugin_support
