#include "plugin_support/framework_client/asyn_message_handler.h"

#include "plugin_support/com/module_frame.h"

namespace plugin_support {

asyn_message_handler::asyn_message_handler() {
    message_sink_->handler = this;
    module_frame->RegisterMessageSink(message_sink_.get());
}

asyn_message_handler::~asyn_message_handler() {
    message_sink_->handler = nullptr; // the derived object is already destroyed
    close();
}

HRESULT asyn_message_handler::post_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    return module_frame->PostMessage(message_sink_.get(), type, object, argument);
}

HRESULT asyn_message_handler::send_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    return module_frame->SendMessage(message_sink_.get(), type, object, argument);
}

HRESULT asyn_message_handler::close() {
    if (closed_) return S_OK;
    closed_ = true;
    // If this library has already released the frame, the frame drops the sink when it is destroyed.
    return module_frame ? module_frame->UnregisterMessageSink(message_sink_.get()) : S_OK;
}

} // namespace plugin_support
