#pragma once

#include "framework/devices/operation_layers.h"
#include "interfaces/frame/asyn_io_device.h"
#include "platform/com/com_object.h"

namespace framework {

enum direction : std::uint32_t { writing = 0, reading = 1 };

// Repeats a device's reads or writes until the operation's whole window is transferred, and only then
// notifies the client, with the window restored. One read and one write can be in progress at a time.
class CAsynCompleteIoDevice final : public platform::com_object<CAsynIoOperationLayer> {
public:
    explicit CAsynCompleteIoDevice(IAsynIoDevice* device) : device_(device) {}

    HRESULT ReadComplete(IAsynIoOperation* operation) { return start(operation, reading); }
    HRESULT WriteComplete(IAsynIoOperation* operation) { return start(operation, writing); }

    void cancel_pending(); // detaches the operations in progress

    // A transfer holds no reference to its device. The device is released under this lock and calls
    // detach_device from its destructor, so it cannot be destroyed just as its next request starts.
    std::recursive_mutex& device_lock() { return lock_; }
    void detach_device() { device_ = nullptr; }

private:
    // A client's request and its progress.
    struct transfer {
        com_ptr<CAsynIoOperation> operation; // null while there is none
        std::uint32_t offset = 0;
        std::uint32_t length = 0;
        std::uint64_t position = 0; // in a file
        std::uint32_t transferred = 0;
    };

    void OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) override;
    HRESULT start(IAsynIoOperation* operation, direction dir);
    HRESULT start_part(IAsynIoDevice& device, CAsynIoOperation& operation, direction dir);
    bool start_next_part(CAsynIoOperation& operation, direction dir);

    IAsynIoDevice* device_; // null once it is destroyed
    transfer transfers_[2]; // by direction
};

// Base class of every device that reads and writes. Its last reference may be released on any thread.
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
    ~with_complete_io() override { complete_device_->detach_device(); }

    virtual bool in_frame_thread() const = 0;
    void cancel_complete_io() { complete_device_->cancel_pending(); }

private:
    const com_ptr<CAsynCompleteIoDevice> complete_device_ =
        platform::make_object<CAsynCompleteIoDevice>(static_cast<First*>(this));
};

} // namespace framework
