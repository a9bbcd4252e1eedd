#pragma once

#include "interfaces/host/download_lib_utility.h"
#include "platform/com/com_object.h"

namespace pindrel {

class CDownloadLibUtility final : public platform::com_object<IDownloadLibUtility> {
public:
    HRESULT GetSystemProxy(proxy_record* http, proxy_record* ftp, proxy_record* https) override;
    HRESULT IsSupportedProtocol(tagSTRING scheme) override;
    HRESULT GetFileNameFromUrl(IStringSetter* name, tagSTRING url) override;
    HRESULT ParseUrl(tagSTRING url, fixed_url_record* parsed) override;
    HRESULT BuildUrl(IStringSetter* url, const fixed_url_record* parts) override;
    HRESULT LoadMessagePool(tagSTRING path) override;
};

} // namespace pindrel
