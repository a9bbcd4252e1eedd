/*
 * Keeps one listener registered with the disk cache for all waiting pipes, and withdraws it when a
 * removal empties the list or this object ends.
 */
#include "download/tasks/data_file/output_waiters.h"

namespace ferrant {

output_waiters::~output_waiters() {
    if (cache_) cache_->UnadviseSpaceWaiter(&listener_);
}

void output_waiters::add(IDataOutputEvents* waiter) {
    waiters_.add(waiter);
    if (cache_ && !waiters_.empty()) cache_->AdviseSpaceWaiter(&listener_);
}

void output_waiters::remove(IDataOutputEvents* waiter) {
    waiters_.remove(waiter);
    if (cache_ && waiters_.empty()) cache_->UnadviseSpaceWaiter(&listener_);
}

} // namespace ferrant
