#include "plugin_support/framework_client/asyn_io_handler.h"

#include "plugin_support/framework_client/frame_thread.h"
#include "plugin_support/framework_client/socket_device.h"

#include <algorithm>

namespace plugin_support {

char* asyn_io_operation::buffer() const {
    char* data = nullptr;
    operation_->GetOpBuffer(&data, nullptr);
    return data;
}

asyn_io_operation::result asyn_io_operation::io_result() const {
    result found;
    operation_->GetIoResult(&found.error, &found.bytes);
    return found;
}

HRESULT asyn_io_operation::post_complete() {
    return module_frame->PostCompletion(operation_.get());
}

std::unique_ptr<asyn_socket_device> asyn_io_operation::take_accepted_socket() {
    com_ptr<IUnknown> accepted;
    operation_->GetOpObject(accepted.out());
    operation_->SetOpObject(nullptr);
    return std::make_unique<asyn_socket_device_imp>(accepted.as<IAsynTcpSocket>());
}

asyn_io_operation* asyn_io_handler::create_operation(std::uint32_t buffer_size) {
    debug_assert(in_frame_thread());
    com_ptr<IAsynIoOperation> made;
    if (failed(module_frame->CreateAsynIoOperation(operation_sink_.get(), made.out()))) return nullptr;
    if (buffer_size != 0 && failed(made->NewOpBuffer(buffer_size))) return nullptr;
    std::unique_ptr<asyn_io_operation> operation(new asyn_io_operation(*this, made));
    made->SetOpParam(reinterpret_cast<std::intptr_t>(operation.get()));
    return operations_.emplace_back(std::move(operation)).get();
}

void asyn_io_handler::delete_operation(asyn_io_operation* operation) {
    const auto found = std::ranges::find(operations_, operation, &std::unique_ptr<asyn_io_operation>::get);
    if (found == operations_.end()) return;
    const std::unique_ptr<asyn_io_operation> deleted = std::move(*found); // destroyed after the erase
    operations_.erase(found);
}

HRESULT asyn_io_handler::CAsynIoOperationEvents::OnIoComplete(IAsynIoOperation* completed) {
    std::intptr_t param = 0;
    completed->GetOpParam(&param);
    const auto operation = reinterpret_cast<asyn_io_operation*>(param);
    operation->handler_.on_io_complete(operation);
    return S_OK;
}

} // namespace plugin_support
