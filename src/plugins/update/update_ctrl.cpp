#include "plugins/update/update_ctrl.h"

#include "platform/text/text.h"
#include "plugin_support/com/module_frame.h"
#include "plugins/update/counter_report.h"

namespace quorel {

using platform::catch_bad_alloc;

CUpdateCtrl::CUpdateCtrl(const std::string& peer_id) : peer_id_(peer_id) {
    frame_calls_->set_frame(plugin_support::module_frame);
    report_counters(context_.settings(), peer_id_);
}

void CUpdateCtrl::shut_down() {
    frame_calls_->set_frame(nullptr);
    handler_ = nullptr;
}

HRESULT CUpdateCtrl::SetDataDirectory(const char16_t* folder) {
    return catch_bad_alloc([&] {
        context_.set_data_directory(platform::to_utf8(folder));
        report_counters(context_.settings(), peer_id_);
        std::int32_t installs = 0;
        CheckPendingInstall(&installs);
        if (!installs) StartUpdate(update_mode::automatic);
    });
}

HRESULT CUpdateCtrl::SetMainWindow(std::intptr_t window) {
    context_.main_window = static_cast<platform::handle>(window);
    return S_OK;
}

HRESULT CUpdateCtrl::StartUpdate(update_mode mode) {
    return catch_bad_alloc([&] {
        context_.last_mode = mode;
        frame_calls_->post([this, mode] {
            if (!handler_) handler_ = std::make_unique<cmd_update_commit_handler>(peer_id_, context_);
            handler_->start(mode);
            return S_OK;
        });
    });
}

HRESULT CUpdateCtrl::CheckPendingInstall(std::int32_t* started) {
    *started = 0;
    return catch_bad_alloc([&] {
        if (!context_.settings().needs_install()) return;
        *started = 1;
        start_updater({.mode = "install"}, context_);
    });
}

} // namespace quorel
