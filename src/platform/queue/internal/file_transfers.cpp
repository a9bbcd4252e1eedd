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
    if (waiting_count_ >= idle_ && threads_.size() < max_threads) {
        try {
            threads_.emplace_back([this] { run(); });
        } catch (const std::system_error&) {
            // The existing threads will do; without any, the transfer could never run.
            if (threads_.empty()) return finish(transfer, not_enough_memory, 0);
        }
    }
    waiting_.push(transfer);
    ++waiting_count_;
    changed_.notify_one();
}

void file_transfers::cancel(const file_object& file) {
    const std::scoped_lock hold(lock_);
    request_list others;
    while (!waiting_.empty()) {
        io_request& transfer = waiting_.pop();
        if (transfer.file_.get() != &file) {
            others.push(transfer);
            continue;
        }
        --waiting_count_;
        finish(transfer, operation_aborted, 0);
    }
    waiting_ = others;
    became_idle_.notify_all();
}

void file_transfers::wait_until_idle() {
    std::unique_lock hold(lock_);
    became_idle_.wait(hold, [this] { return waiting_.empty() && idle_ == threads_.size(); });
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
        const page_list memory{{transfer.pages_, transfer.page_count_}, transfer.size_};
        const transfer_result result = transfer.kind_ == io_request::kind::read
                                           ? transfer.file_->read(transfer.position_, memory)
                                           : transfer.file_->write(transfer.position_, memory);
        finish(transfer, result.error, result.bytes);
        hold.lock();
    }
}

void file_transfers::finish(io_request& transfer, std::uint32_t error, std::size_t bytes) {
    transfer.error = error;
    transfer.bytes = static_cast<std::uint32_t>(bytes);
    transfer.file_.reset();
    finished_(transfer);
}

} // namespace platform
