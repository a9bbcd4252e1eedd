#include "download/tasks/data_file/output_waiters.h"

#include <algorithm>

namespace ferrant {

output_waiters::~output_waiters() {
    if (cache_) cache_->UnadviseSpaceWaiter(&listener_);
}

void output_waiters::add(IDataOutputEvents* waiter) {
    if (std::ranges::count(waiting_, waiter) != 0) return;
    waiting_.push_back(waiter);
    if (cache_ && waiting_.size() == 1) cache_->AdviseSpaceWaiter(&listener_);
}

void output_waiters::remove(IDataOutputEvents* waiter) {
    std::erase(waking_, waiter);
    std::erase(waiting_, waiter);
    if (cache_ && waiting_.empty()) cache_->UnadviseSpaceWaiter(&listener_);
}

void output_waiters::wake_all() {
    // A waiter's write can end a flush, so this may run inside itself.
    waking_.insert(waking_.end(), waiting_.begin(), waiting_.end());
    waiting_.clear();
    while (!waking_.empty()) {
        IDataOutputEvents* const next = waking_.front();
        waking_.pop_front();
        next->OnWritable();
    }
}

} // namespace ferrant
