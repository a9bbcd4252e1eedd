// The thread pool that runs a queue's file transfers. Private to the platform layer.
#pragma once

#include "platform/queue/internal/request_list.h"

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace platform {

// Starts transfers in the order of their arrival, a few at a time. Threads are created on demand.
class file_transfers {
public:
    // Called for each completed transfer, on any thread.
    using on_finished = std::function<void(io_request&)>;

    explicit file_transfers(on_finished finished) : finished_(std::move(finished)) {}
    ~file_transfers(); // waits for running transfers and drops queued ones

    void start(io_request& transfer);

    // Completes the file's transfers that have not begun with operation_aborted.
    void cancel(const file_object& file);

    // Waits until no transfer is waiting or running.
    void wait_until_idle();

private:
    void run();
    void finish(io_request& transfer, std::uint32_t error, std::size_t bytes);

    static constexpr std::size_t max_threads = 4; // more would only make a disk seek

    const on_finished finished_;
    std::mutex lock_;
    std::condition_variable changed_;
    std::condition_variable became_idle_;
    request_list waiting_;
    std::size_t waiting_count_ = 0;
    std::size_t idle_ = 0; // threads that are waiting, or were notified but have not woken yet
    bool ending_ = false;
    std::vector<std::thread> threads_;
};

} // namespace platform
