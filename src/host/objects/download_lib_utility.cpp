#include "host/objects/download_lib_utility.h"

#include "host/objects/msg_pool.h"
#include "host/objects/system_proxy.h"
#include "plugin_support/com/singleton.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/url/url_file_name.h"
#include "plugin_support/url/url_record.h"

#include <algorithm>

namespace pindrel {
namespace {

using platform::catch_bad_alloc;
using plugin_support::proxy_info;
using plugin_support::return_string;
using plugin_support::url_record;

HRESULT result_of(bool done) {
    return done ? S_OK : S_FALSE;
}

// Each copies a string. Returns false if its length, real or claimed, exceeds the field.
template <std::size_t N>
bool copy(const std::string& from, fixed_text<N>& to) {
    if (from.size() > N) return false;
    to.length = static_cast<std::uint32_t>(from.size());
    std::ranges::copy(from, to.data);
    return true;
}
template <std::size_t N>
bool copy(const fixed_text<N>& from, std::string& to) {
    if (from.length > N) return false;
    to.assign(from.data, from.length);
    return true;
}

bool copy(const proxy_info& from, proxy_record& to) {
    to.type = from.proxy_type;
    to.port = from.port;
    return copy(from.host, to.host) && copy(from.user, to.user) && copy(from.password, to.password);
}

} // namespace

HRESULT CDownloadLibUtility::GetSystemProxy(proxy_record* http, proxy_record* ftp, proxy_record* https) {
    if (!http || !ftp || !https) return S_FALSE;
    return catch_bad_alloc([&] {
        const system_proxy proxies = system_proxy::read();
        const auto or_socks = [&](const proxy_info& proxy) -> const proxy_info& {
            return proxy.proxy_type == plugin_support::NO_PROXY ? proxies.socks : proxy;
        };
        return result_of(copy(or_socks(proxies.http), *http) && copy(or_socks(proxies.https), *https) &&
                         copy(or_socks(proxies.ftp), *ftp));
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
        return result_of(copy(record.scheme, parsed->scheme) && copy(record.user, parsed->user) &&
                         copy(record.password, parsed->password) && copy(record.host, parsed->host) &&
                         copy(record.path, parsed->path));
    });
}

HRESULT CDownloadLibUtility::BuildUrl(IStringSetter* url, const fixed_url_record* parts) {
    if (!url || !parts) return S_FALSE;
    return catch_bad_alloc([&] {
        url_record record;
        record.port = parts->port;
        const bool copied = copy(parts->scheme, record.scheme) && copy(parts->user, record.user) &&
                            copy(parts->password, record.password) && copy(parts->host, record.host) &&
                            copy(parts->path, record.path);
        if (copied) return_string(record.to_string(), url);
        return result_of(copied);
    });
}

HRESULT CDownloadLibUtility::LoadMessagePool(tagSTRING path) {
    return catch_bad_alloc([&] { plugin_support::singleton_use<msg_pool>()->set_file(path.view()); });
}

} // namespace pindrel
