#include "client/window/web_pages.h"

#include "client/account/data_files.h"
#include "client/shell/shell_integration.h"
#include "client/text/conversions.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/host_access/setting.h"

#include <QUrl>

namespace client {
namespace {

// Returns the site's address without an end slash, from the settings that the engine reads too.
std::string web_site() {
    const plugin_support::setting settings(plugin_support::query_service<ISetting>().get());
    const std::string host = settings.get_string("halvesta", "halvesta_web_server", "www.norvek.example");
    const std::int32_t port = settings.get_int("halvesta", "port", 80);
    return "http://" + host + (port == 80 ? "" : ":" + std::to_string(port));
}

// Makes a value safe in a query, whatever characters it has.
std::string encode(std::string_view value) {
    return QUrl::toPercentEncoding(to_qstring(value)).toStdString();
}

std::string jump_page(std::string_view page) {
    return web_site() + "/html/jump.html?jump=" + encode(page);
}

} // namespace

void web_pages::open(std::string_view page) const {
    OpenUrlInBrowser(jump_page(page));
}

void web_pages::open_forum() const {
    OpenUrlInBrowser(web_site() + "/");
}

void web_pages::open_logged_in(std::string_view page) {
    page_ = page;
    if (IHalvesta2* const engine = program_.service.GetSyncEngine()) engine->RequestAuthCode();
}

void web_pages::OnAuthCode() const {
    if (page_.empty()) return;
    const auth_code_info code = program_.observer->AuthCodeInfo.get();
    const std::string account = GetStoredAccountName(program_.service.GetSyncEngine());
    if (code.session_id.empty() || account.empty()) return open(page_);
    OpenUrlInBrowser(web_site() + "/loginbyclient.php?email=" + encode(account) +
                     "&uid=" + std::to_string(code.user_id) + "&sessionid=" + encode(code.session_id) +
                     "&rid=" + encode(code.code) + "&jump=" + encode(page_));
}

} // namespace client
