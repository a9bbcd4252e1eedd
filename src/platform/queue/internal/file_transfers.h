// The thread pool that runs a queue's file transfers. Private to the platform layer.
#pragma once

#include "platform/queue/internal/request_list.h"

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <vector>

namespace platform {

// Starts transfers in the order of their arrival, a few at a time. Threads are created on demand.
//
// A file has only one write to the page cache waiting or running; its later ones are held back until that
// has ended. The kernel serializes them anyway, and threads that spin on its lock triple the time they take.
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
    static bool is_cached_write(const io_request& transfer);
    // Adds a thread if all are busy. Throws if it cannot and there is none at all.
    void ensure_thread();
    void add_waiting(io_request& transfer);
    void release_next_write(const file_object& file);
    void run();
    void carry_out(io_request& transfer);
    io_request* take_second_write(const file_object& file);
    static void move_data(io_request& transfer);
    void fail(io_request& transfer, std::uint32_t error);
    void deliver(io_request& transfer);

    static constexpr std::size_t max_threads = 4; // more would only make a disk seek

    const on_finished finished_;
    std::mutex lock_;
    std::condition_variable changed_;
    std::condition_variable became_idle_;
    request_list waiting_;
    std::size_t waiting_count_ = 0;
    std::unordered_map<const file_object*, request_list> held_back_; // an entry for each file being written
    std::size_t idle_ = 0; // threads that are waiting, or were notified but have not woken yet
    bool ending_ = false;
    std::vector<std::thread> threads_;
};

} // namespace platform
