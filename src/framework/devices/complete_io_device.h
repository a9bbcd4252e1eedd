#pragma once

#include "framework/devices/operation_layers.h"
#include "interfaces/asyn_io_device.h"
#include "platform/com_object.h"

namespace framework {

// Repeats the reads or writes of a device until the whole window of an operation was moved, and only then
// lets the client hear of it. One read and one write at a time; their client gets its window back as it was.
class CAsynCompleteIoDevice final : public platform::com_object<CAsynIoOperationLayer> {
public:
    explicit CAsynCompleteIoDevice(IAsynIoDevice* device) : device_(device) {}

    HRESULT ReadComplete(IAsynIoOperation* operation) { return start(operation, reading); }
    HRESULT WriteComplete(IAsynIoOperation* operation) { return start(operation, writing); }

    void cancel_pending();                      // nobody will hear of what is under way
    void forget_device() { device_ = nullptr; } // which goes, maybe before its last request has come back

private:
    enum direction : std::uint32_t { writing = 0, reading = 1 };

    struct progress;

    void OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) override;
    HRESULT start(IAsynIoOperation* operation, direction way);
    HRESULT move_some(CAsynIoOperation& operation, const progress& at);
    void finish(CAsynIoOperation& operation, const progress& at, std::int32_t error, std::uint32_t bytes);

    IAsynIoDevice* device_;
    com_ptr<CAsynIoOperation> pending_[2]; // by direction
};

} // namespace framework
