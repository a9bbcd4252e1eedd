#include "plugin_support/com/waiter_list.h"

#include <algorithm>

namespace plugin_support {

void waiter_list::add(IDataOutputEvents* waiter) {
    if (std::ranges::count(waiting_, waiter) == 0 && std::ranges::count(woken_, waiter) == 0)
        waiting_.push_back(waiter);
}

void waiter_list::remove(IDataOutputEvents* waiter) {
    std::erase(waiting_, waiter);
    std::erase(woken_, waiter);
}

void waiter_list::notify() {
    woken_.insert(woken_.end(), waiting_.begin(), waiting_.end());
    waiting_.clear();
    while (!woken_.empty()) {
        IDataOutputEvents* const waiter = woken_.front();
        woken_.pop_front();
        waiter->OnWritable();
    }
}

} // namespace plugin_support
