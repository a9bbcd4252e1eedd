#pragma once

#include "host/user_limits.h"
#include "interfaces/host/global_export_object.h"
#include "plugin_support/framework_client/frame_calls.h"

namespace pindrel {

// Stores the user's speed limits and applies them asynchronously on the frame thread, in the order of the
// calls. Without a frame a limit is only stored, and applied when the limiter registers.
class CGlobalExportObject final : public platform::com_object<IGlobalExportObject> {
public:
    explicit CGlobalExportObject(IDownloadLib* host) : host_(host) {}

    void set_frame(com_ptr<IAsynFrame> frame) { calls_->set_frame(std::move(frame)); }

    HRESULT SetDownloadSpeedLimit(std::uint32_t limit) override;
    HRESULT ClearDownloadSpeedLimit() override;
    HRESULT SetUploadSpeedLimit(std::uint32_t ignored, std::uint32_t limit) override;
    HRESULT CallBackAgent(std::int32_t value) override;

private:
    HRESULT set(const user_limit& which, std::uint32_t limit);

    const com_ptr<IDownloadLib> host_;
    const com_ptr<plugin_support::frame_calls> calls_ = platform::make_object<plugin_support::frame_calls>();
};

} // namespace pindrel
