#include "download/tasks/reports/reported_urls.h"

#include "plugin_support/files/temp_filename.h"
#include "plugin_support/url/url_for_log.h"

namespace ferrant {

using plugin_support::url_for_log;

server_urls get_reported_urls(const server_resource& server) {
    server_urls urls{.url = url_for_log(server.text()), .referrer = url_for_log(server.referrer())};
    if (server.current_url() != server.url())
        urls.redirected_url = url_for_log(server.current_url().to_normalized_string_no_user());
    return urls;
}

cmd_report_change_ex::change get_reported_change(const server_resource& server, std::uint32_t kind) {
    return {url_for_log(server.current_url()), url_for_log(server.referrer()), kind,
            url_for_log(server.text())};
}

bool is_redirected_to_page(const server_resource& server) {
    if (server.current_url() == server.url()) return false;
    const std::string file = server.current_url().file_part();
    const std::string extension = plugin_support::get_file_ext_lower(file.substr(0, file.find('?')));
    return extension == "htm" || extension == "html";
}

} // namespace ferrant
