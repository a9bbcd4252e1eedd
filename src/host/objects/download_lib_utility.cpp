#include "host/objects/download_lib_utility.h"

#include "host/objects/msg_pool.h"
#include "host/objects/system_proxy.h"
#include "plugin_support/com/singleton.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/text/fixed_text_copy.h"
#include "plugin_support/url/url_file_name.h"
#include "plugin_support/url/url_record.h"

namespace pindrel {
namespace {

using platform::catch_bad_alloc;
using plugin_support::copy_text;
using plugin_support::proxy_info;
using plugin_support::return_string;
using plugin_support::url_record;

HRESULT result_of(bool done) {
    return done ? S_OK : S_FALSE;
}

} // namespace

HRESULT CDownloadLibUtility::GetSystemProxy(proxy_record* http, proxy_record* ftp, proxy_record* https) {
    if (!http || !ftp || !https) return S_FALSE;
    return catch_bad_alloc([&] {
        const system_proxy proxies = system_proxy::read();
        const auto or_socks = [&](const proxy_info& proxy) -> const proxy_info& {
            return proxy.proxy_type == plugin_support::NO_PROXY ? proxies.socks : proxy;
        };
        return result_of(or_socks(proxies.http).to_record(*http) &&
                         or_socks(proxies.https).to_record(*https) && or_socks(proxies.ftp).to_record(*ftp));
    });
}

HRESULT CDownloadLibUtility::IsSupportedProtocol(tagSTRING scheme) {
    if (!scheme.data) return S_FALSE;
    return catch_bad_alloc([&] {
        const int protocol = plugin_support::get_url_protocol(scheme.view());
        return result_of(protocol != plugin_support::protocol_other &&
                         protocol != plugin_support::protocol_peer);
    });
}

HRESULT CDownloadLibUtility::GetFileNameFromUrl(IStringSetter* name, tagSTRING url) {
    if (!name || !url.data) return S_FALSE;
    return catch_bad_alloc([&] { return_string(plugin_support::get_file_name_from_url(url.view()), name); });
}

HRESULT CDownloadLibUtility::ParseUrl(tagSTRING url, fixed_url_record* parsed) {
    if (!url.data || !parsed) return S_FALSE;
    return catch_bad_alloc([&] {
        url_record record;
        if (!plugin_support::parse_url(url.view(), record) ||
            record.protocol() == plugin_support::protocol_other)
            return S_FALSE;
        parsed->port = record.port;
        return result_of(copy_text(record.scheme, parsed->scheme) && copy_text(record.user, parsed->user) &&
                         copy_text(record.password, parsed->password) &&
                         copy_text(record.host, parsed->host) && copy_text(record.path, parsed->path));
    });
}

HRESULT CDownloadLibUtility::BuildUrl(IStringSetter* url, const fixed_url_record* parts) {
    if (!url || !parts) return S_FALSE;
    return catch_bad_alloc([&] {
        url_record record;
        record.port = parts->port;
        const bool copied = copy_text(parts->scheme, record.scheme) && copy_text(parts->user, record.user) &&
                            copy_text(parts->password, record.password) &&
                            copy_text(parts->host, record.host) && copy_text(parts->path, record.path);
        if (copied) return_string(record.to_string(), url);
        return result_of(copied);
    });
}

HRESULT CDownloadLibUtility::LoadMessagePool(tagSTRING path) {
    return catch_bad_alloc([&] { plugin_support::singleton_use<msg_pool>()->set_file(path.view()); });
}

} // namespace pindrel
