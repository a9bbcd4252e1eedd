#include "framework/devices/asyn_io_device.h"

namespace framework {

void complete_operation(IAsynIoOperation* operation, std::int32_t error) {
    CAsynIoOperation* const completed = CAsynIoOperation::from(operation);
    if (!completed || completed->is_busy()) return;
    completed->SetIoResult(error, 0);
    completed->take_record().post();
}

} // namespace framework
