// The engine's events, and the last values that they brought.
#pragma once

#include "interfaces/sync/halvesta_events.h"
#include "platform/com/com_object.h"
#include "platform/handle.h"

#include <atomic>
#include <mutex>
#include <string>

namespace client {

// All texts are UTF-8; paths have the system's form.
struct sync_result_record {
    std::int32_t code = 100;
    std::string text;
};
struct StatusRecord {
    status_kind kind = status_kind::logged_out;
    status_icon icon = status_icon::synced;
    std::string text;
};
struct space_info {
    std::uint64_t used = 0, total = 0;
};
struct notice_record {
    std::int32_t kind = 0; // a notice_kind, or one of the next two
    std::int32_t value = 0;
    std::string title, body, path;

    static constexpr std::int32_t cannot_sync = 9;
    static constexpr std::int32_t from_outside = 102;
};
struct transfer_state {
    bool active = false;
    std::string text;
    std::uint32_t value = 0;
};

// A value that the frame thread writes and the GUI thread copies.
template <class T>
class shared_record {
public:
    T get() const {
        const std::scoped_lock guard(lock_);
        return value_;
    }
    void set(T value) {
        const std::scoped_lock guard(lock_);
        value_ = std::move(value);
    }

private:
    mutable std::mutex lock_;
    T value_;
};

// Whose window shows the results of log-ins.
enum class ui_mode { main_window = 1, login_page = 2, login_failure = 3 };

// Receives the engine's events on the frame thread: keeps the values of each, and posts a message to the
// window that has to act on it. The GUI thread sets the windows.
class SyncObserver final : public platform::com_object<IHalvestaEvents> {
public:
    std::atomic<platform::handle> MainWindowHandle{platform::handle::none};
    std::atomic<platform::handle> LoginPageDlg{platform::handle::none};
    std::atomic<platform::handle> AutoLoginFailDialog{platform::handle::none};
    std::atomic<platform::handle> RegisterPageDlg{platform::handle::none};
    std::atomic<ui_mode> CurrentUiMode{ui_mode::main_window};
    std::atomic<bool> EnableTaskbarTips{true};

    shared_record<sync_result_record> LastSyncResult;
    shared_record<StatusRecord> LastStatus;
    shared_record<space_info> SpaceInfo;
    shared_record<transfer_state> TransferState;
    shared_record<std::string> NotifyText;

    HRESULT OnSyncResult(sync_result result, const char16_t* text) override;
    HRESULT OnStatus(status_kind kind, status_icon icon, const char16_t* text) override;
    HRESULT OnSpaceInfo(std::uint64_t used, std::uint64_t total) override;
    HRESULT OnFileNotice(notice_kind kind, std::int32_t reserved, const char16_t* title,
                         const char16_t* message, const char16_t* path) override;
    HRESULT OnAuthCode(auth_result, std::uint32_t, const char*, std::uint64_t, std::uint32_t,
                       const char*) override {
        return S_OK; // the program never asks for one
    }
    HRESULT OnTransferState(std::int32_t active, const char16_t* text, std::uint32_t display,
                            std::int32_t reserved1, std::int32_t reserved2) override;
    HRESULT OnPathChanged(const char16_t* path) override;
    HRESULT OnRegisterResult(register_result result, const char16_t* text) override;
    HRESULT OnDatabaseError() override;
    HRESULT OnNotifyText(const char16_t* text) override;
};

} // namespace client
