#pragma once

#include "framework/devices/operation_layers.h"
#include "interfaces/asyn_io_device.h"
#include "platform/com/com_object.h"

namespace framework {

enum direction : std::uint32_t { writing = 0, reading = 1 };

// Repeats the reads or writes of a device until the whole window of an operation was moved, and only then
// lets the client hear of it. One read and one write at a time; their client gets its window back as it was.
class CAsynCompleteIoDevice final : public platform::com_object<CAsynIoOperationLayer> {
public:
    explicit CAsynCompleteIoDevice(IAsynIoDevice* device) : device_(device) {}

    HRESULT ReadComplete(IAsynIoOperation* operation) { return start(operation, reading); }
    HRESULT WriteComplete(IAsynIoOperation* operation) { return start(operation, writing); }

    void cancel_pending(); // nobody will hear of what is under way

    // A transfer does not keep its device alive. The device gives up its references under this lock and tells
    // its end here, so it never goes just when its next request begins.
    std::recursive_mutex& device_lock() { return lock_; }
    void forget_device() { device_ = nullptr; }

private:
    // What a client wants to have moved, and how much of it was.
    struct transfer {
        com_ptr<CAsynIoOperation> operation; // null while there is none
        std::uint32_t offset = 0;
        std::uint32_t length = 0;
        std::uint64_t position = 0; // in a file
        std::uint32_t moved = 0;
    };

    void OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) override;
    HRESULT start(IAsynIoOperation* operation, direction way);
    HRESULT move_some(IAsynIoDevice& device, CAsynIoOperation& operation, direction way);
    bool move_more(CAsynIoOperation& operation, direction way);

    IAsynIoDevice* device_; // null once it has gone
    transfer transfers_[2]; // by direction
};

// The base of every device that reads and writes. Its last reference may go on any thread.
template <class First, class... More>
class with_complete_io : public platform::com_object<First, More...> {
public:
    HRESULT ReadComplete(IAsynIoOperation* operation) override {
        return in_frame_thread() ? complete_device_->ReadComplete(operation) : E_ACCESSDENIED;
    }
    HRESULT WriteComplete(IAsynIoOperation* operation) override {
        return in_frame_thread() ? complete_device_->WriteComplete(operation) : E_ACCESSDENIED;
    }
    std::uint32_t Release() override {
        const com_ptr<CAsynCompleteIoDevice> complete_device = complete_device_; // outlives this
        const std::scoped_lock guard(complete_device->device_lock());
        return platform::com_object<First, More...>::Release();
    }

protected:
    ~with_complete_io() override { complete_device_->forget_device(); }

    virtual bool in_frame_thread() const = 0;
    void cancel_complete_io() { complete_device_->cancel_pending(); }

private:
    const com_ptr<CAsynCompleteIoDevice> complete_device_ =
        platform::make_object<CAsynCompleteIoDevice>(static_cast<First*>(this));
};

} // namespace framework
