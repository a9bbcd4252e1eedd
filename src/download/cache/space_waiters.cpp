#include "download/cache/space_waiters.h"

#include <algorithm>

namespace brundle {
namespace {

constexpr std::uint32_t room_message = 1;

} // namespace

void space_waiters::add(IDataOutputEvents* waiter) {
    if (std::ranges::count(waiting_, waiter) == 0 && std::ranges::count(woken_, waiter) == 0)
        waiting_.push_back(waiter);
}

void space_waiters::remove(IDataOutputEvents* waiter) {
    std::erase(waiting_, waiter);
    std::erase(woken_, waiter);
}

void space_waiters::notify() {
    woken_.insert(woken_.end(), waiting_.begin(), waiting_.end());
    waiting_.clear();
    while (!woken_.empty()) {
        IDataOutputEvents* const waiter = woken_.front();
        woken_.pop_front();
        waiter->OnWritable();
    }
}

void space_waiters::notify_later() {
    if (!waiting_.empty()) post_message(room_message, 0, 0);
}

} // namespace brundle
