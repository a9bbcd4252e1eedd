#include "download/tasks/engine/speed_limit_adapter.h"

#include "plugin_support/com/plugin_object.h"

#include <new>

namespace ferrant {

speed_limit_adapter::speed_limit_adapter(ISpeedLimit* limit) : limit_(limit) {
    if (limit_) return;
    if (failed(plugin_support::module_frame->CreateSpeedLimit(limit_.out()))) throw std::bad_alloc();
    com_ptr<ISpeedLimit> users_limit;
    plugin_support::module_host->QueryObject(SID_DownloadSpeedLimit, users_limit.out_void());
    limit_->SetParent(users_limit.get());
}

speed_limit_interface::grant speed_limit_adapter::request(std::uint32_t wanted) {
    grant granted;
    limit_->Request(wanted, &granted.bytes, &granted.wait);
    return granted;
}

} // namespace ferrant
