#include "framework/devices/asyn_io_operation.h"

#include "plugin_support/base/assertion.h"

namespace framework {

asyn_io_operation::~asyn_io_operation() {
    vorhelm_assert(!pending_);
}

void asyn_io_operation::begin(request_type type, platform::handle device) {
    vorhelm_assert(!pending_);
    debug_assert(manager_.belongs_to_this_thread()); // or the request may complete before it is marked
    type_ = type;
    device_ = device;
    result_was_set_ = false;
    pending_ = true;
}

void asyn_io_operation::set_result(std::int32_t error_code, std::uint32_t byte_count) {
    result_was_set_ = true;
    error = static_cast<std::uint32_t>(error_code);
    bytes = byte_count;
}

// A send that transferred nothing counts as a failure.
std::int32_t asyn_io_operation::result_error() const {
    const bool nothing_sent = type_ == request_type::send && error == 0 && bytes == 0;
    return nothing_sent && !result_was_set_ ? -1 : static_cast<std::int32_t>(error);
}

void asyn_io_operation::post() {
    result_was_set_ = true;
    pending_ = true;
    manager_.post(*this);
}

void asyn_io_operation::detach() {
    manager_.timers().kill_timer(*this);
    handler_ = nullptr;
}

bool asyn_io_operation::resize_buffer(std::uint32_t size) {
    if (buffer_capacity_ < size) {
        free_buffer();
        buffer_.reset(new (std::nothrow) char[size]);
        if (!buffer_) return false;
        buffer_capacity_ = size;
    }
    buffer_size_ = size;
    return true;
}

void asyn_io_operation::free_buffer() {
    buffer_.reset();
    buffer_capacity_ = 0;
    buffer_size_ = 0;
}

void asyn_io_operation::complete() {
    vorhelm_assert(pending_);
    manager_.timers().kill_timer(*this);
    pending_ = false;
    if (handler_)
        handler_->on_io_complete(*this);
    else
        delete this;
}

void asyn_io_operation::abandon() {
    pending_ = false;
    if (handler_)
        handler_->on_io_abandoned(*this);
    else
        delete this;
}

} // namespace framework
