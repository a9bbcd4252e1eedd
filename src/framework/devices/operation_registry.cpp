#include "framework/devices/operation_registry.h"

#include "framework/devices/operation_object.h"

namespace framework {

void CAsynIoOperationObjects::add(CAsynIoOperation& operation) {
    const std::scoped_lock guard(lock_);
    operations_.emplace(operation.listeners_.sink.get(), &operation);
}

operation_listeners CAsynIoOperationObjects::remove(CAsynIoOperation& operation) {
    const std::scoped_lock guard(lock_);
    operations_.erase({operation.listeners_.sink.get(), &operation});
    return std::exchange(operation.listeners_, {});
}

void CAsynIoOperationObjects::detach_all(IAsynIoOperationEvents* sink) {
    std::vector<operation_listeners> detached; // released outside the lock
    const std::scoped_lock guard(lock_);
    const auto first = operations_.lower_bound({sink, nullptr});
    auto last = first;
    for (; last != operations_.end() && last->first == sink; ++last)
        detached.push_back(std::exchange(last->second->listeners_, {}));
    operations_.erase(first, last);
}

void CAsynIoOperationObjects::abandon_all() {
    std::vector<operation_listeners> abandoned;
    const std::scoped_lock guard(lock_);
    for (const auto& [sink, operation] : operations_) {
        operation->listeners_.sink.detach();
        abandoned.push_back(std::exchange(operation->listeners_, {}));
    }
    operations_.clear();
}

} // namespace framework
