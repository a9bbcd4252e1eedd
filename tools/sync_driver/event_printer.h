#pragma once

#include "interfaces/sync/halvesta_events.h"
#include "platform/com/com_object.h"

namespace sync_driver {

// Prints one line for each event of the engine, with tabs between its fields.
class event_printer : public platform::com_object<IHalvestaEvents> {
public:
    HRESULT OnSyncResult(sync_result result, const char16_t* text) override;
    HRESULT OnStatus(status_kind kind, status_icon icon, const char16_t* text) override;
    HRESULT OnSpaceInfo(std::uint64_t used, std::uint64_t total) override;
    HRESULT OnFileNotice(notice_kind kind, std::int32_t, const char16_t* title, const char16_t* message,
                         const char16_t* path) override;
    HRESULT OnAuthCode(auth_result result, std::uint32_t, const char*, std::uint64_t, std::uint32_t,
                       const char*) override;
    HRESULT OnTransferState(std::int32_t active, const char16_t* text, std::uint32_t, std::int32_t,
                            std::int32_t) override;
    HRESULT OnPathChanged(const char16_t* path) override;
    HRESULT OnRegisterResult(register_result result, const char16_t* text) override;
    HRESULT OnDatabaseError() override;
    HRESULT OnNotifyText(const char16_t* text) override;
};

} // namespace sync_driver
