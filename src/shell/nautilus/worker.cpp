#include "shell/nautilus/worker.h"

#include "platform/threads/wait.h"

#include <csignal>

namespace nautilus {

bool worker::post(std::function<void()> task) {
    {
        const std::lock_guard hold(lock_);
        if (!is_running_) is_running_ = static_cast<bool>(platform::start_thread([this] { run(); }));
        if (!is_running_) return false;
        tasks_.push(std::move(task));
    }
    posted_.notify_one();
    return true;
}

void worker::run() {
    // Nautilus's signals are handled by its own threads.
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_BLOCK, &all, nullptr);
    for (;;) {
        std::unique_lock hold(lock_);
        posted_.wait(hold, [this] { return !tasks_.empty(); });
        const std::function<void()> task = std::move(tasks_.front());
        tasks_.pop();
        hold.unlock();
        task();
    }
}

} // namespace nautilus
