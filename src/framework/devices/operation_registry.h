#pragma once

#include "framework/devices/operation_layers.h"

#include <mutex>
#include <set>
#include <utility>

namespace framework {

// All attached operations, indexed by sink, so that a sink's operations can be detached at once. Thread-safe.
class CAsynIoOperationObjects {
public:
    void add(CAsynIoOperation& operation);
    operation_listeners remove(CAsynIoOperation& operation);
    void detach_all(IAsynIoOperationEvents* sink);

    // Detaches what is left when the frame has stopped. Sinks are not released: their libraries may have been
    // unloaded.
    void abandon_all();

private:
    std::mutex lock_;
    std::set<std::pair<IAsynIoOperationEvents*, CAsynIoOperation*>> operations_;
};

} // namespace framework
