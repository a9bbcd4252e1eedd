#pragma once

#include "interfaces/sync/halvesta_events.h"
#include "plugin_support/com/events_raiser.h"

#include <string>
#include <string_view>

namespace halvesta {

// The sinks of the engine's events. Events are fired on the frame thread only. A sink may call the engine,
// and some of those calls run at once and fire further events, so bring all state up to date before firing.
class engine_events final : public plugin_support::CEventsRaiser<IHalvestaEvents> {
public:
    void FireSyncResult(sync_result result, std::u16string_view text);
    void FireStatus(status_kind kind, status_icon icon, std::u16string_view text);
    void FireSpaceInfo(std::uint64_t used, std::uint64_t total);
    void FireFileNotice(notice_kind kind, std::u16string_view title, std::u16string_view message,
                        std::u16string_view path);
    void FireAuthCode(auth_result result, const std::string& session_id, std::uint64_t user_id,
                      const std::string& code);
    void FireTransferState(bool active, std::u16string_view text, std::uint32_t display);
    void FirePathChanged(std::u16string_view path);
    void FireRegisterResult(register_result result);
    void FireDatabaseError();
    void FireNotifyText(std::u16string_view text);
};

} // namespace halvesta
