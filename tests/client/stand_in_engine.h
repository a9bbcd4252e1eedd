/*
 * Lets code that needs the sync engine run without one. Calls succeed without reading their
 * arguments, and queries answer S_FALSE, which means that there is no value. The sinks are the
 * part that works: Advise and Unadvise keep the list to which raise delivers events, so whatever
 * is under test must advise before a test raises one.
 */
#pragma once

#include "interfaces/sync/halvesta.h"
#include "interfaces/sync/halvesta_events.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/events_raiser.h"

// Stands in for the sync engine. It accepts every call and does nothing; override what a test looks at. The
// test raises the events, as in raise(&IHalvestaEvents::OnDatabaseError).
class stand_in_engine : public platform::com_object<IHalvesta2>,
                        public plugin_support::CEventsRaiser<IHalvestaEvents> {
public:
    using CEventsRaiser::raise;
    // Lets a test see whether each sink that was added has been removed again.
    std::size_t sink_count() { return sinks().size(); }

    // A method of one base class does not override that of another, so the interface's calls are
    // passed on to the raiser by hand.
    HRESULT Advise(IHalvestaEvents* sink) override { return CEventsRaiser::Advise(sink); }
    HRESULT Unadvise(IHalvestaEvents* sink) override { return CEventsRaiser::Unadvise(sink); }

    HRESULT Register(const char16_t*, const char16_t*) override { return S_OK; }
    HRESULT Login(const char16_t*, const char16_t*) override { return S_OK; }
    HRESULT LoginWithDigest(std::uint32_t, const char*, std::uint32_t, const char*) override { return S_OK; }
    HRESULT RequestAuthCode() override { return S_OK; }

    HRESULT OpenAccountData(const char16_t*, const char16_t*) override { return S_OK; }
    HRESULT CloseAccountData() override { return S_OK; }
    HRESULT ResetSyncData() override { return S_OK; }
    // S_FALSE still passes SUCCEEDED, and neither setter is called, so a caller must compare with
    // S_OK or give its variables a value beforehand.
    HRESULT GetAccount(IStringSetter*, IStringSetter*) override { return S_FALSE; } // nothing is stored
    HRESULT ForgetPassword() override { return S_OK; }
    HRESULT SetSyncFolder(const char16_t*) override { return S_OK; }
    HRESULT GetSyncFolder(char16_t**) override { return S_FALSE; }

    HRESULT Start() override { return S_OK; }
    HRESULT Pause() override { return S_OK; }
    HRESULT Resume() override { return S_OK; }
    HRESULT GetTransferList(const transfer_list**) override { return S_FALSE; }
    HRESULT ReportStatistics(const statistics_holder*, std::int32_t) override { return S_OK; }

    HRESULT SetProxy(const proxy_record*, std::int32_t) override { return S_OK; }
    // Neither output is written, and what SetProxy was given is not remembered. The speed limits
    // below behave alike.
    HRESULT GetProxy(proxy_record*, std::int32_t*) override { return S_FALSE; }
    HRESULT SetDownloadSpeedLimit(std::int32_t) override { return S_OK; }
    HRESULT SetUploadSpeedLimit(std::int32_t) override { return S_OK; }
    HRESULT GetDownloadSpeedLimit(std::int32_t*) override { return S_FALSE; }
    HRESULT GetUploadSpeedLimit(std::int32_t*) override { return S_FALSE; }

    HRESULT Reserved8() override { return S_OK; }
    HRESULT Reserved9() override { return S_OK; }
    HRESULT Reserved11(std::intptr_t) override { return S_FALSE; }
    HRESULT Reserved13(std::intptr_t, std::intptr_t) override { return S_FALSE; }
    HRESULT Reserved17(std::intptr_t) override { return S_OK; }
};
