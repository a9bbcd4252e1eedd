#include "platform/queue/internal/file_transfers.h"

#include "platform/error.h"
#include "platform/files/internal/file_object.h"

#include <system_error>

namespace platform {

file_transfers::~file_transfers() {
    {
        const std::scoped_lock hold(lock_);
        ending_ = true;
    }
    changed_.notify_all();
    for (std::thread& thread : threads_) thread.join();
}

void file_transfers::start(io_request& transfer) {
    const std::scoped_lock hold(lock_);
    const file_object* const file = transfer.file_.get();
    const bool is_serialized = is_cached_write(transfer);
    if (const auto held = held_back_.find(file); is_serialized && held != held_back_.end())
        return held->second.push(transfer);
    try {
        ensure_thread();
        if (is_serialized) held_back_.try_emplace(file);
    } catch (const std::exception&) {
        return fail(transfer, not_enough_memory);
    }
    add_waiting(transfer);
    changed_.notify_one();
}

void file_transfers::cancel(const file_object& file) {
    const std::scoped_lock hold(lock_);
    if (const auto held = held_back_.find(&file); held != held_back_.end())
        while (!held->second.empty()) fail(held->second.pop(), operation_aborted);
    request_list others;
    while (!waiting_.empty()) {
        io_request& transfer = waiting_.pop();
        if (transfer.file_.get() != &file) {
            others.push(transfer);
            continue;
        }
        --waiting_count_;
        if (is_cached_write(transfer)) held_back_.erase(&file);
        fail(transfer, operation_aborted);
    }
    waiting_ = others;
    became_idle_.notify_all();
}

void file_transfers::wait_until_idle() {
    std::unique_lock hold(lock_);
    became_idle_.wait(hold, [this] { return waiting_.empty() && idle_ == threads_.size(); });
}

bool file_transfers::is_cached_write(const io_request& transfer) {
    return transfer.kind_ == io_request::kind::write && !transfer.file_->has_direct_io();
}

void file_transfers::ensure_thread() {
    if (waiting_count_ < idle_ || threads_.size() == max_threads) return;
    try {
        threads_.emplace_back([this] { run(); });
    } catch (const std::system_error&) {
        if (threads_.empty()) throw; // otherwise the existing ones will do
    }
}

void file_transfers::add_waiting(io_request& transfer) {
    waiting_.push(transfer);
    ++waiting_count_;
}

// No thread needs to be notified: the calling one is about to look for work.
void file_transfers::release_next_write(const file_object& file) {
    const std::scoped_lock hold(lock_);
    const auto held = held_back_.find(&file);
    if (held->second.empty())
        held_back_.erase(held);
    else
        add_waiting(held->second.pop());
}

void file_transfers::run() {
    std::unique_lock hold(lock_);
    while (true) {
        if (++idle_ == threads_.size()) became_idle_.notify_all();
        changed_.wait(hold, [this] { return ending_ || !waiting_.empty(); });
        --idle_;
        if (ending_) return;
        io_request& transfer = waiting_.pop();
        --waiting_count_;
        hold.unlock();
        carry_out(transfer);
        hold.lock();
    }
}

void file_transfers::carry_out(io_request& transfer) {
    const file_object& file = *transfer.file_;
    move_data(transfer);
    if (!is_cached_write(transfer)) return deliver(transfer);
    io_request* const second = take_second_write(file);
    if (second) move_data(*second);
    release_next_write(file);
    deliver(transfer);
    if (second) deliver(*second);
}

// Waking the queue's thread costs a quarter as much as copying 256 KiB, so two writes share one wake-up.
// Returns null unless two more would remain to keep this thread busy while the client starts new ones.
io_request* file_transfers::take_second_write(const file_object& file) {
    const std::scoped_lock hold(lock_);
    request_list& held = held_back_.at(&file);
    return held.has_at_least(3) ? &held.pop() : nullptr;
}

void file_transfers::move_data(io_request& transfer) {
    file_object& file = *transfer.file_;
    const page_list memory{{transfer.pages_, transfer.page_count_}, transfer.size_};
    const transfer_result result = transfer.kind_ == io_request::kind::read
                                       ? file.read(transfer.position_, memory)
                                       : file.write(transfer.position_, memory);
    transfer.error = result.error;
    transfer.bytes = static_cast<std::uint32_t>(result.bytes);
}

void file_transfers::fail(io_request& transfer, std::uint32_t error) {
    transfer.error = error;
    transfer.bytes = 0;
    deliver(transfer);
}

void file_transfers::deliver(io_request& transfer) {
    transfer.file_.reset();
    finished_(transfer);
}

} // namespace platform
