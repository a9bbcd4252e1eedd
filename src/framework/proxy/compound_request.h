#pragma once

#include "framework/devices/asyn_io_operation.h"
#include "platform/com/com_object.h"

#include <memory>

namespace framework {

// The base of requests that take several steps on a device, one at a time, on a record of their own. The
// client's record is pending from the start until the last step has returned, and completes exactly once.
//
// A step keeps the object alive. The device's owner holds it by a request_ptr, and closes the device after
// resetting that: the step then returns, and the request ends with its cancellation code without touching the
// device or the owner again. Since that is all a cancellation does, the owner may be destroyed on any thread
// and after the frame has stopped.
class compound_request : public platform::com_object<IUnknown>, private asyn_io_handler_base {
public:
    struct canceller {
        void operator()(compound_request* request) const;
    };

    // Starts the first step, on the frame thread. `client` is completed with the result.
    void start(asyn_io_operation& client);
    bool is_running() const { return client_ != nullptr; }

protected:
    compound_request(asyn_io_manager& manager, std::uint32_t buffer_size, std::int32_t cancellation_code);

    // Both start one step on record_, or finish. They run on the frame thread, never after a cancellation.
    virtual void start_first_step() = 0;
    virtual void on_step_complete() = 0;

    void finish(std::int32_t error, std::uint32_t bytes = 0);

    asyn_io_operation record_;

private:
    void on_io_complete(asyn_io_operation&) override;
    void on_io_abandoned(asyn_io_operation&) override;
    bool has_next_step_or_ended() const { return record_.is_pending() == is_running(); }

    const std::int32_t cancellation_code_;
    asyn_io_operation* client_ = nullptr; // while it runs
    bool cancelled_ = false;              // under lock_, which every step holds
};

// Cancels its request when it is reset. Declare it after the device, so that it is destroyed first.
using request_ptr = std::unique_ptr<compound_request, compound_request::canceller>;

// Returns a request that has not been started. Throws std::bad_alloc.
template <class Request, class... Args>
request_ptr make_request(Args&&... args) {
    return request_ptr(platform::make_object<Request>(std::forward<Args>(args)...).detach());
}

} // namespace framework
