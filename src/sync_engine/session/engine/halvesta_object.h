#pragma once

#include "interfaces/sync/halvesta.h"
#include "plugin_support/framework_client/frame_calls.h"
#include "sync_engine/session/engine/engine_events.h"

#include <atomic>
#include <shared_mutex>

namespace halvesta {

class sync_dispatcher;
struct engine_stores;
struct login_request;

// The object through which a program drives the engine. It reads the stores on the caller's thread and takes
// everything else to the dispatcher, on the frame thread. The program may hold it longer than the plug-in
// stays loaded: it reaches both only between `attach` and `detach`, and refuses every call otherwise.
class CHalvesta final : public platform::com_object<IHalvesta2> {
public:
    engine_events& events() { return events_; }

    // Both are called on the frame thread. When detach returns, queued calls have been dropped, and no other
    // thread uses the stores any more.
    void attach(sync_dispatcher& dispatcher, engine_stores& stores);
    void detach();

    HRESULT Advise(IHalvestaEvents* sink) override { return events_.Advise(sink); }
    HRESULT Unadvise(IHalvestaEvents* sink) override { return events_.Unadvise(sink); }

    HRESULT Register(const char16_t* name, const char16_t* password) override;
    HRESULT Login(const char16_t* name, const char16_t* password) override;
    HRESULT LoginWithDigest(std::uint32_t name_length, const char* name, std::uint32_t digest_length,
                            const char* digest) override;
    HRESULT RequestAuthCode() override;

    HRESULT OpenAccountData(const char16_t* base, const char16_t* name) override;
    HRESULT CloseAccountData() override;
    HRESULT ResetSyncData() override;
    HRESULT GetAccount(IStringSetter* name, IStringSetter* digest) override;
    HRESULT ForgetPassword() override;
    HRESULT SetSyncFolder(const char16_t* folder) override;
    HRESULT GetSyncFolder(char16_t** folder) override;

    HRESULT Start() override;
    HRESULT Pause() override;
    HRESULT Resume() override;
    HRESULT GetTransferList(const transfer_list** list) override;
    HRESULT ReportStatistics(const statistics_holder* holder, std::int32_t flush) override;

    HRESULT SetProxy(const proxy_record* proxy, std::int32_t use_system) override;
    HRESULT GetProxy(proxy_record* proxy, std::int32_t* use_system) override;
    HRESULT SetDownloadSpeedLimit(std::int32_t limit) override;
    HRESULT SetUploadSpeedLimit(std::int32_t limit) override;
    HRESULT GetDownloadSpeedLimit(std::int32_t* limit) override;
    HRESULT GetUploadSpeedLimit(std::int32_t* limit) override;

    HRESULT Reserved8() override { return stores_ ? S_OK : S_FALSE; }
    HRESULT Reserved9() override { return stores_ ? S_OK : S_FALSE; }
    HRESULT Reserved11(std::intptr_t) override { return S_FALSE; }
    HRESULT Reserved13(std::intptr_t, std::intptr_t) override { return S_FALSE; }
    HRESULT Reserved17(std::intptr_t) override { return stores_ ? S_OK : S_FALSE; }

private:
    void* find_other_interface(const guid& id) override;

    // The three ways in which a method runs: on this thread, on the frame thread while the caller waits, or
    // queued for it. Each returns S_FALSE while the object is detached.
    template <std::invocable<engine_stores&> Action>
    HRESULT direct(const Action& action);
    template <std::predicate<sync_dispatcher&> Action>
    HRESULT send(const Action& action);
    template <std::invocable<sync_dispatcher&> Action>
    HRESULT post(Action action);

    HRESULT post_login(login_request request);
    HRESULT get_speed_limit(const char* key, std::int32_t* limit);

    engine_events events_;
    const com_ptr<plugin_support::frame_calls> calls_ = platform::make_object<plugin_support::frame_calls>();
    sync_dispatcher* dispatcher_ = nullptr; // frame thread only

    std::atomic<engine_stores*> stores_ = nullptr;
    std::shared_mutex stores_in_use_; // shared, because a direct call may wait for the frame thread

    transfer_list transfers_; // the result of the last GetTransferList
};

} // namespace halvesta
