#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_io_operation_events.h"

#include <array>
#include <vector>

namespace framework {

class CAsynIoOperation;
class CAsynIoOperationLayer;

// A layer's state while its inner request runs. It keeps the layer and the operation alive.
struct layer_record {
    com_ptr<CAsynIoOperationLayer> layer;
    com_ptr<CAsynIoOperation> operation;
    std::array<std::uint32_t, 7> context; // defined by the layer
};

// A device stacked on another one. It pushes a record onto the operation before it starts the inner request,
// and receives that completion before the client does; it then calls deliver or starts the next request.
class CAsynIoOperationLayer : public IUnknown {
public:
    virtual void OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) = 0;
};

// The receivers of an operation's completion: the layers, last pushed first, then the client's sink.
struct operation_listeners {
    com_ptr<IAsynIoOperationEvents> sink; // null once the operation is detached
    std::vector<layer_record> layers;
};

} // namespace framework
