#pragma once

#include "plugin_support/url/url_file_name.h"
#include "plugin_support/url/url_record.h"

namespace ferrant::url_info {

// Returns the file name of a task that was created without one.
inline std::string file_name(const plugin_support::url_record& url) {
    return plugin_support::get_file_name_from_url(url.to_string());
}

} // namespace ferrant::url_info
