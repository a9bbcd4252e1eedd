#include "download/pipes/ftp/ftp_target.h"

#include "download/pipes/server_route.h"
#include "plugin_support/url/url_codec.h"

namespace ferrant {
namespace {

bool ends_command(std::string_view text) {
    return text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos;
}

} // namespace

std::optional<ftp_target> make_ftp_target(const plugin_support::url_record& url) {
    const int protocol = url.protocol();
    const bool is_tls = protocol == plugin_support::protocol_ftps;
    if ((protocol != plugin_support::protocol_ftp && !is_tls) || !has_valid_server(url)) return std::nullopt;
    ftp_target target{url.user, url.password, plugin_support::url_decode(url.path), is_tls};
    if (target.path.starts_with('/')) target.path.erase(0, 1);
    if (target.user.empty()) target.user = "anonymous";
    if (target.user == "anonymous" && target.password.empty()) target.password = "anonymous@";
    if (ends_command(target.user) || ends_command(target.password) || ends_command(target.path))
        return std::nullopt;
    return target;
}

} // namespace ferrant
