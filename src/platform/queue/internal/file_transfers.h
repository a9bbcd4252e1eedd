// The threads that move a queue's file transfers. For this layer's own sources only.
#pragma once

#include "platform/queue/internal/request_list.h"

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace platform {

// Transfers start in the order in which they came, a few at a time. Its threads come with the first ones.
class file_transfers {
public:
    // Told of each transfer that has ended, on any thread.
    using on_finished = std::function<void(io_request&)>;

    explicit file_transfers(on_finished finished) : finished_(std::move(finished)) {}
    ~file_transfers(); // ends those that run and forgets those that wait

    void start(io_request& transfer);

    // Ends those transfers of the file that have not begun.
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
    std::size_t idle_ = 0; // threads that have nothing to do, or have not yet seen what came
    bool ending_ = false;
    std::vector<std::thread> threads_;
};

} // namespace platform
