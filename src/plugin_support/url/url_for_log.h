#pragma once

#include "plugin_support/url/url_record.h"

#include <string>
#include <string_view>

namespace plugin_support {

// Each returns a URL as logs and reports may show it: without user information and without the value of
// "sessionid".
std::string url_for_log(const url_record& url);
std::string url_for_log(std::string_view text); // which need not be a valid URL

} // namespace plugin_support
