#include "host/objects/global_export_object.h"

#include "interfaces/frame/speed_limit.h"
#include "interfaces/servers/back_agent.h"

namespace pindrel {

HRESULT CGlobalExportObject::SetDownloadSpeedLimit(std::uint32_t limit) {
    return set(download_limit, limit);
}

HRESULT CGlobalExportObject::ClearDownloadSpeedLimit() {
    return set(download_limit, ISpeedLimit::unlimited);
}

HRESULT CGlobalExportObject::SetUploadSpeedLimit(std::uint32_t, std::uint32_t limit) {
    return set(upload_limit, limit);
}

HRESULT CGlobalExportObject::set(const user_limit& which, std::uint32_t limit) {
    const auto act = [host = host_, which, limit] {
        com_ptr<ISetting> settings;
        com_ptr<IUnknown> limiter;
        host->QueryObject(ISetting::iid, settings.out_void());
        host->QueryObject(which.service, limiter.out_void());
        which.store(*settings, limit);
        if (limiter) which.apply(*limiter, limit);
        return S_OK;
    };
    return platform::catch_bad_alloc([&] {
        const bool started = calls_->start(act).valid();
        return started ? S_OK : act();
    });
}

HRESULT CGlobalExportObject::CallBackAgent(std::int32_t value) {
    com_ptr<IBackAgent> agent;
    host_->QueryObject(IBackAgent::iid, agent.out_void());
    return agent ? agent->Reserved12(value) : E_NOINTERFACE;
}

} // namespace pindrel
