#pragma once

#include <string>
#include <string_view>

namespace plugin_support {

// The name that a download of the URL gets on disk, where it is always a valid one: "index.html" when the URL
// has none.
std::string get_file_name_from_url(std::string_view url);

} // namespace plugin_support
