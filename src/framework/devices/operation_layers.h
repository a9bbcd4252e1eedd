#pragma once

#include "interfaces/asyn_io_operation_events.h"
#include "interfaces/com_ptr.h"

#include <array>
#include <vector>

namespace framework {

class CAsynIoOperation;
class CAsynIoOperationLayer;

// What a layer remembers while the request below it runs. Both references end with the record.
struct layer_record {
    com_ptr<CAsynIoOperationLayer> layer;
    com_ptr<CAsynIoOperation> operation;
    std::array<std::uint32_t, 7> context; // the layer's own
};

// A device over another device. It pushes a record on the operation before it starts the request below, and
// hears of that request's end before the client does; then it delivers, or starts the next request.
class CAsynIoOperationLayer : public IUnknown {
public:
    virtual void OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) = 0;
};

// Who is told of an operation's end: the layers from the last one down, then the client's sink.
struct operation_listeners {
    com_ptr<IAsynIoOperationEvents> sink; // null once the operation is detached
    std::vector<layer_record> layers;
};

} // namespace framework
