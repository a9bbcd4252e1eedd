#pragma once

#include "framework/devices/operation_layers.h"

#include <mutex>
#include <set>
#include <utility>

namespace framework {

// The operations of every sink, so that all of them can be cut off at once. From any thread.
class CAsynIoOperationObjects {
public:
    void add(CAsynIoOperation& operation);
    operation_listeners remove(CAsynIoOperation& operation);
    void detach_all(IAsynIoOperationEvents* sink);

    // Cuts off what is left when the frame has stopped. No sink is touched: its library may be gone.
    void forget_all();

private:
    std::mutex lock_;
    std::set<std::pair<IAsynIoOperationEvents*, CAsynIoOperation*>> operations_;
};

} // namespace framework
