#pragma once

#include "framework/devices/complete_io_device.h"
#include "framework/devices/operation_object.h"
#include "framework/frame/singleton_instance.h"
#include "platform/error.h"

namespace framework {

// Starts the requests of one socket or file. Each transfers `length` bytes of the record's buffer, starting
// at `offset`. If it cannot be started, the call returns false with the reason in last_error(), and the
// record stays idle.
class asyn_io_device {
public:
    virtual bool read(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) = 0;
    virtual bool write(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) = 0;
    virtual void close() = 0; // pending requests complete with operation_aborted

protected:
    ~asyn_io_device() = default;
};

// Starts a request for a client's operation. When `request` returns false, the operation completes with
// last_error().
template <class Request>
void start_request(CAsynIoOperation& operation, Request&& request) {
    asyn_io_operation& record = operation.take_record();
    if (request(record)) return;
    record.set_result(platform::last_error(), 0);
    record.post();
}

// Completes a client's operation without a request. Ignores one that is busy or was not created by this
// library.
void complete_operation(IAsynIoOperation* operation, std::int32_t error);

// Base class of the devices' COM objects. The derived class opens its device and calls set_open; from then
// until Close, requests go to that device. A request that cannot be started completes with the error.
template <class First, class... More>
class CAsynIoDevice : public with_complete_io<First, More...> {
public:
    HRESULT Read(IAsynIoOperation* operation) override { return start(operation, &asyn_io_device::read); }
    HRESULT Write(IAsynIoOperation* operation) override { return start(operation, &asyn_io_device::write); }
    HRESULT Close() override {
        if (!in_frame_thread()) return E_ACCESSDENIED;
        asyn_io_device* const closed = std::exchange(device_, nullptr);
        if (!closed) return E_UNEXPECTED;
        this->cancel_complete_io(); // an object released by this may call Close again
        closed->close();
        return S_OK;
    }

protected:
    explicit CAsynIoDevice(singleton_instance& engine) : engine_(engine) {}

    bool in_frame_thread() const final { return engine_.io_manager.in_frame_thread(); }
    bool is_open() const { return device_ != nullptr; }
    void set_open(asyn_io_device& device) { device_ = &device; }

    singleton_instance& engine_;

private:
    HRESULT start(IAsynIoOperation* operation,
                  bool (asyn_io_device::*request)(asyn_io_operation&, std::uint32_t, std::uint32_t)) {
        if (!in_frame_thread()) return E_ACCESSDENIED;
        if (!device_) return E_UNEXPECTED;
        CAsynIoOperation* const started = CAsynIoOperation::from(operation);
        if (!started || started->is_busy() || !started->has_buffer_window()) return E_INVALIDARG;
        start_request(*started, [&](asyn_io_operation& record) {
            return (device_->*request)(record, started->window_length(), started->window_offset());
        });
        return S_OK;
    }

    asyn_io_device* device_ = nullptr; // while it is open
};

} // namespace framework
