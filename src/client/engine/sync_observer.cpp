#include "client/engine/sync_observer.h"

#include "client/messages.h"
#include "platform/com/bstr.h"
#include "platform/text/text.h"

namespace client {
namespace {

using platform::catch_bad_alloc;
using platform::post_window_message;

std::string text_of(const char16_t* bstr) {
    return platform::to_utf8(platform::view(bstr));
}

} // namespace

HRESULT SyncObserver::OnSyncResult(sync_result result, const char16_t* text) {
    return catch_bad_alloc([&] {
        const auto code = static_cast<std::int32_t>(result);
        LastSyncResult.set({code, text_of(text)});
        const ui_mode mode = CurrentUiMode;
        if (mode == ui_mode::main_window)
            post_window_message(MainWindowHandle, {.number = sync_result_message, .second = code});
        else
            post_window_message(mode == ui_mode::login_page ? LoginPageDlg : AutoLoginFailDialog,
                                {.number = login_page_result, .second = code});
    });
}

HRESULT SyncObserver::OnStatus(status_kind kind, status_icon icon, const char16_t* text) {
    return catch_bad_alloc([&] {
        const StatusRecord status{kind, icon, text_of(text)};
        LastStatus.set(status);
        post_window_message(MainWindowHandle, {.number = status_message, .record = status});
    });
}

HRESULT SyncObserver::OnSpaceInfo(std::uint64_t used, std::uint64_t total) {
    return catch_bad_alloc([&] {
        SpaceInfo.set({used, total});
        post_window_message(MainWindowHandle, {.number = space_info_message});
    });
}

HRESULT SyncObserver::OnFileNotice(notice_kind kind, std::int32_t reserved, const char16_t* title,
                                   const char16_t* message, const char16_t* path) {
    const bool ends_another = kind == notice_kind::quota_cleared;
    if (!EnableTaskbarTips && !ends_another) return S_OK;
    return catch_bad_alloc([&] {
        const notice_record notice{static_cast<std::int32_t>(kind), reserved, text_of(title),
                                   text_of(message), text_of(path)};
        post_window_message(MainWindowHandle, {.number = file_notice_message, .record = notice});
    });
}

HRESULT SyncObserver::OnTransferState(std::int32_t active, const char16_t* text, std::uint32_t display,
                                      std::int32_t, std::int32_t) {
    return catch_bad_alloc([&] { TransferState.set({active != 0, text_of(text), display}); });
}

HRESULT SyncObserver::OnPathChanged(const char16_t* path) {
    return catch_bad_alloc([&] {
        post_window_message(MainWindowHandle, {.number = path_changed_message, .record = text_of(path)});
    });
}

HRESULT SyncObserver::OnRegisterResult(register_result result, const char16_t*) {
    return catch_bad_alloc([&] {
        post_window_message(RegisterPageDlg,
                            {.number = register_result_message, .second = static_cast<std::int32_t>(result)});
    });
}

HRESULT SyncObserver::OnDatabaseError() {
    return catch_bad_alloc(
        [&] { post_window_message(MainWindowHandle, {.number = database_error_message}); });
}

HRESULT SyncObserver::OnNotifyText(const char16_t* text) {
    return catch_bad_alloc([&] {
        NotifyText.set(text_of(text));
        post_window_message(MainWindowHandle, {.number = notify_text_message});
    });
}

} // namespace client
