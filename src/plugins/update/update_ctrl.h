#pragma once

#include "plugin_support/framework_client/frame_calls.h"
#include "plugins/update/cmd_update_commit_handler.h"

namespace quorel {

// The update control as the program sees it. The program may keep it longer than the plug-in is loaded; it
// then starts no more checks.
class CUpdateCtrl final : public platform::com_object<IUpdateCtrl> {
public:
    // Reports the counters of earlier runs. For the frame thread.
    explicit CUpdateCtrl(const std::string& peer_id);
    // Drops a check that is under way, and refuses further ones. For the frame thread.
    void shut_down();

    HRESULT SetDataDirectory(const char16_t* folder) override;
    HRESULT SetMainWindow(std::intptr_t window) override;
    HRESULT StartUpdate(update_mode mode) override;
    HRESULT CheckPendingInstall(std::int32_t* started) override;

private:
    const std::string peer_id_;
    update_context context_;
    const com_ptr<plugin_support::frame_calls> frame_calls_ =
        platform::make_object<plugin_support::frame_calls>();
    std::unique_ptr<cmd_update_commit_handler> handler_; // used on the frame thread only
};

} // namespace quorel
