#pragma once

#include "interfaces/com/unknown.h"

// How a log-in stands. The engine does not try again by itself after a failure.
enum class sync_result : std::int32_t {
    logged_in = 0,
    refused = 1,     // a wrong password or an unknown account
    unreachable = 2, // the request failed without an answer
    logging_in = 4,
    timed_out = 5,
    server_error = 6,
    account_invalid = 7, // the stored password is to be forgotten
};

enum class status_kind : std::int32_t {
    logged_in = 0,
    logged_out = 1,   // also without a network
    service_away = 2, // logged in, but the service cannot be reached
};
enum class status_icon : std::int32_t { synced = 0, working = 1, warning = 2, paused = 3 };

enum class notice_kind : std::int32_t {
    file_downloaded = 2,
    files_downloaded = 3,
    file_removed = 4, // here, because it was removed on the service
    files_removed = 5,
    space_short = 6,   // in the account
    disk_full = 7,     // the message begins with a drive letter, for the program to replace by the path
    quota_cleared = 8, // the account has space again or, with a path, that full disk
};

enum class auth_result : std::int32_t { ok = 140, failed = 141, timed_out = 142, server_error = 143 };

enum class register_result : std::int32_t {
    accepted = 150,
    name_taken = 151,
    failed = 152,  // no answer
    refused = 153, // any other answer
};

// The sync engine's events. They are raised on the frame thread, and their results are ignored. Wide texts
// are bstrs; all texts are in the user's language, and valid only during the call.
//
// A sink may call the engine, but must neither stop the host nor unload the engine from inside an event.
struct IHalvestaEvents : IUnknown {
    static constexpr guid iid = "{00C3A4B3-8360-4F3E-AEBE-D94168ABE741}"_guid;

    virtual HRESULT OnSyncResult(sync_result result, const char16_t* text) = 0;
    virtual HRESULT OnStatus(status_kind kind, status_icon icon, const char16_t* text) = 0;
    virtual HRESULT OnSpaceInfo(std::uint64_t used, std::uint64_t total) = 0; // in bytes
    virtual HRESULT OnFileNotice(notice_kind kind, std::int32_t reserved, const char16_t* title,
                                 const char16_t* message, const char16_t* path) = 0;
    // Answers RequestAuthCode. The texts are hexadecimal and NUL-terminated; after a failure they are empty,
    // and the user id is 0.
    virtual HRESULT OnAuthCode(auth_result result, std::uint32_t session_length, const char* session_id,
                               std::uint64_t user_id, std::uint32_t code_length, const char* code) = 0;
    // Follows the status. `display` is a value of the service's, passed on as it came.
    virtual HRESULT OnTransferState(std::int32_t active, const char16_t* text, std::uint32_t display,
                                    std::int32_t reserved1, std::int32_t reserved2) = 0;
    // The overlay state of this local path has changed.
    virtual HRESULT OnPathChanged(const char16_t* path) = 0;
    virtual HRESULT OnRegisterResult(register_result result, const char16_t* text) = 0; // the text is empty
    // One of the account's databases is damaged.
    virtual HRESULT OnDatabaseError() = 0;
    virtual HRESULT OnNotifyText(const char16_t* text) = 0;
};
