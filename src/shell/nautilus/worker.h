#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <queue>

namespace nautilus {

// Runs tasks one after the other on a thread of its own. It is never destroyed: Nautilus may end while a task
// waits for another program.
class worker {
public:
    // Returns false if there is no thread, and none can be started.
    bool post(std::function<void()> task);

private:
    [[noreturn]] void run();

    std::mutex lock_;
    std::condition_variable posted_;
    std::queue<std::function<void()>> tasks_;
    bool is_running_ = false;
};

} // namespace nautilus
