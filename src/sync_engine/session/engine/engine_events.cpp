#include "sync_engine/session/engine/engine_events.h"

#include "platform/com/bstr.h"

namespace halvesta {

using platform::unique_bstr;

void engine_events::FireSyncResult(sync_result result, std::u16string_view text) {
    raise(&IHalvestaEvents::OnSyncResult, result, unique_bstr(text).get());
}

void engine_events::FireStatus(status_kind kind, status_icon icon, std::u16string_view text) {
    raise(&IHalvestaEvents::OnStatus, kind, icon, unique_bstr(text).get());
}

void engine_events::FireSpaceInfo(std::uint64_t used, std::uint64_t total) {
    raise(&IHalvestaEvents::OnSpaceInfo, used, total);
}

void engine_events::FireFileNotice(notice_kind kind, std::u16string_view title, std::u16string_view message,
                                   std::u16string_view path) {
    raise(&IHalvestaEvents::OnFileNotice, kind, 0, unique_bstr(title).get(), unique_bstr(message).get(),
          unique_bstr(path).get());
}

void engine_events::FireAuthCode(auth_result result, const std::string& session_id, std::uint64_t user_id,
                                 const std::string& code) {
    raise(&IHalvestaEvents::OnAuthCode, result, static_cast<std::uint32_t>(session_id.size()),
          session_id.c_str(), user_id, static_cast<std::uint32_t>(code.size()), code.c_str());
}

void engine_events::FireTransferState(bool active, std::u16string_view text, std::uint32_t display) {
    raise(&IHalvestaEvents::OnTransferState, active, unique_bstr(text).get(), display, 0, 0);
}

void engine_events::FirePathChanged(std::u16string_view path) {
    raise(&IHalvestaEvents::OnPathChanged, unique_bstr(path).get());
}

void engine_events::FireRegisterResult(register_result result) {
    raise(&IHalvestaEvents::OnRegisterResult, result, unique_bstr(u"").get());
}

void engine_events::FireDatabaseError() {
    raise(&IHalvestaEvents::OnDatabaseError);
}

void engine_events::FireNotifyText(std::u16string_view text) {
    raise(&IHalvestaEvents::OnNotifyText, unique_bstr(text).get());
}

} // namespace halvesta
