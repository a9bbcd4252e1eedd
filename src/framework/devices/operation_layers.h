#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_io_operation_events.h"

#include <array>
#include <vector>

namespace framework {

class CAsynIoOperation;
class CAsynIoOperationLayer;

// What a layer remembers while its inner request runs.
using layer_context = std::array<std::uint32_t, 3>;

// A layer's entry on the operation. It keeps both alive.
struct layer_record {
    com_ptr<CAsynIoOperationLayer> layer;
    com_ptr<CAsynIoOperation> operation;
    layer_context context;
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
