/*
 * Makes speed limits for tasks and passes the requests of their sources on to them; a download
 * limit gets the user's limit as its parent.
 */
#include "download/tasks/engine/speed_limit_adapter.h"

#include "plugin_support/com/plugin_object.h"

#include <new>

namespace ferrant {

com_ptr<ISpeedLimit> create_speed_limit(ITask::limit_kind kind) {
    com_ptr<ISpeedLimit> limit;
    if (failed(plugin_support::module_frame->CreateSpeedLimit(limit.out()))) throw std::bad_alloc();
    // An upload limit leaves here without a parent, so what it grants is not counted against the
    // user's download limit.
    if (kind == ITask::upload_limit) return limit;
    com_ptr<ISpeedLimit> users_limit;
    plugin_support::module_host->QueryObject(SID_DownloadSpeedLimit, users_limit.out_void());
    limit->SetParent(users_limit.get());
    return limit;
}

speed_limit_adapter::speed_limit_adapter(ISpeedLimit* limit)
    : limit_(limit ? com_ptr(limit) : create_speed_limit(ITask::download_limit)) {}

speed_limit_interface::grant speed_limit_adapter::request(std::uint32_t wanted) {
    grant granted;
    limit_->Request(wanted, &granted.bytes, &granted.wait);
    return granted;
}

} // namespace ferrant
