#pragma once

#include "plugin_support/url/url_record.h"

#include <optional>
#include <string>

namespace ferrant {

// A file on an FTP server, and the login for it, as commands name them.
struct ftp_target {
    std::string user;
    std::string password;
    std::string path; // relative to the folder where a login begins
    bool is_tls = false;

    bool operator==(const ftp_target&) const = default;
};

// Returns nothing if the URL is no FTP URL, or if a text would end its command early.
std::optional<ftp_target> make_ftp_target(const plugin_support::url_record& url);

} // namespace ferrant
