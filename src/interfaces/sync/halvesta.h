#pragma once

#include "interfaces/com/string_setter.h"
#include "interfaces/frame/proxy_record.h"
#include "interfaces/sync/transfer_item.h"

struct IHalvestaEvents;
struct IZuData;

// A caller's statistics record. The engine reads only `record`.
struct statistics_holder {
    void* owner = nullptr;
    IZuData* record = nullptr;
};

// The sync engine, as the host registers it. Any thread may call, also from inside an event.
//
// Methods return S_OK for done or accepted, and S_FALSE for refused or nothing stored. Once the plug-in
// unloads, all but Advise and Unadvise return S_FALSE. Wide arguments are NUL-terminated; null is empty.
//
// Getters and SetProxy act at once. Other methods are queued for the frame thread, in the order of the calls,
// and report through IHalvestaEvents.
struct IHalvesta : IUnknown {
    static constexpr guid iid = "{45A935AA-9822-4FA5-9DE3-579E76522C94}"_guid;
    static constexpr std::int32_t no_speed_limit = -1;

    virtual HRESULT Advise(IHalvestaEvents* sink) = 0;
    virtual HRESULT Unadvise(IHalvestaEvents* sink) = 0;

    // Passes the name and password digest of the last log-in. Returns S_FALSE if no digest is stored.
    virtual HRESULT GetAccount(IStringSetter* name, IStringSetter* digest) = 0;
    // Once OpenAccountData has named an account, a log-in for another ends as sync_result::refused.
    virtual HRESULT LoginWithDigest(std::uint32_t name_length, const char* name, std::uint32_t digest_length,
                                    const char* digest) = 0;
    virtual HRESULT Login(const char16_t* name, const char16_t* password) = 0;
    virtual HRESULT Reserved8() = 0;
    virtual HRESULT Reserved9() = 0;
    // Stores the open account's sync folder. Another folder than the stored one starts with an empty journal;
    // after Start it is ignored. Called from inside an event it acts at once, like Start.
    virtual HRESULT SetSyncFolder(const char16_t* folder) = 0;
    virtual HRESULT Reserved11(std::intptr_t) = 0;
    virtual HRESULT GetSyncFolder(char16_t** folder) = 0; // a bstr, which the caller frees
    virtual HRESULT Reserved13(std::intptr_t, std::intptr_t) = 0;
    // Passes a record to the statistics service; with `flush`, the engine's own records too.
    virtual HRESULT ReportStatistics(const statistics_holder* holder, std::int32_t flush) = 0;
    virtual HRESULT RequestAuthCode() = 0;
    // The list belongs to the engine and is valid until the next call, so only one thread may use it.
    virtual HRESULT GetTransferList(const transfer_list** list) = 0;
    virtual HRESULT Reserved17(std::intptr_t) = 0;
    virtual HRESULT Register(const char16_t* name, const char16_t* password) = 0;
    virtual HRESULT SetProxy(const proxy_record* proxy, std::int32_t use_system) = 0;
    // Writes no terminators. `use_system` may be null.
    virtual HRESULT GetProxy(proxy_record* proxy, std::int32_t* use_system) = 0;

    // Limits are in units of 1024 bytes per second.
    virtual HRESULT SetDownloadSpeedLimit(std::int32_t limit) = 0;
    virtual HRESULT SetUploadSpeedLimit(std::int32_t limit) = 0;
    virtual HRESULT GetDownloadSpeedLimit(std::int32_t* limit) = 0;
    virtual HRESULT GetUploadSpeedLimit(std::int32_t* limit) = 0;
    virtual HRESULT Pause() = 0;
    virtual HRESULT Resume() = 0;
};

// These methods return when the frame thread has carried them out. Called from inside an event they run at
// once, ahead of queued calls.
struct IHalvesta1 : IHalvesta {
    static constexpr guid iid = "{C2E6ED93-BA9A-47EC-882A-48C898203C3D}"_guid;

    // Opens the databases in the folder base\name, which is created if necessary. Another account's are
    // closed, and its session ends. Returns S_FALSE if they do not open, if the name is not one path
    // component, and for another account after Start.
    virtual HRESULT OpenAccountData(const char16_t* base, const char16_t* name) = 0;
    // Forgets what has been synced, so that folder and account are merged and nothing is removed.
    virtual HRESULT ResetSyncData() = 0;
    // After Start, syncing waits until the account is opened again.
    virtual HRESULT CloseAccountData() = 0;
    virtual HRESULT ForgetPassword() = 0;
};

struct IHalvesta2 : IHalvesta1 {
    static constexpr guid iid = "{797C485F-318B-4D8E-9519-BCB1457B5280}"_guid;

    // Starts syncing, once. Does nothing while no sync folder is stored.
    virtual HRESULT Start() = 0;
};
