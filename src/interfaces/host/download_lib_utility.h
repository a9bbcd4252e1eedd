#pragma once

#include "interfaces/com/string_setter.h"
#include "interfaces/com/tag_string.h"
#include "interfaces/frame/proxy_record.h"

struct fixed_url_record {
    fixed_text<256> scheme; // with "://"
    fixed_text<256> user;
    fixed_text<256> password;
    fixed_text<256> host;
    std::uint32_t port;
    fixed_text<1024> path;
};
static_assert(sizeof(fixed_url_record) == 2072);

// Utility functions that the host provides to plug-ins. They return S_OK or S_FALSE.
struct IDownloadLibUtility : IUnknown {
    static constexpr guid iid = "{9A2A3830-B6E8-41F6-BF6C-6563477D04E9}"_guid;

    // Returns the user's proxies. One for SOCKS takes the place of each that is missing.
    virtual HRESULT GetSystemProxy(proxy_record* http, proxy_record* ftp, proxy_record* https) = 0;
    // The scheme has "://" at its end.
    virtual HRESULT IsSupportedProtocol(tagSTRING scheme) = 0;
    virtual HRESULT GetFileNameFromUrl(IStringSetter* name, tagSTRING url) = 0;
    virtual HRESULT ParseUrl(tagSTRING url, fixed_url_record* parsed) = 0;
    virtual HRESULT BuildUrl(IStringSetter* url, const fixed_url_record* parts) = 0;
    // Sets the file of the message templates that IConnectInfo uses.
    virtual HRESULT LoadMessagePool(tagSTRING path) = 0;
};
