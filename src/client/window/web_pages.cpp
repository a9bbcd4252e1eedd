#include "client/window/web_pages.h"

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

} // namespace

void open_web_page(std::string_view page) {
    OpenUrlInBrowser(web_site() +
                     "/html/jump.html?jump=" + QUrl::toPercentEncoding(to_qstring(page)).toStdString());
}

void open_forum() {
    OpenUrlInBrowser(web_site() + "/");
}

} // namespace client
