#pragma once

#include <string>
#include <string_view>

namespace plugin_support {

// Returns the local file name for a download of the URL, in UTF-8 and without characters that file names
// forbid; "index.html" if the URL has no file name.
std::string get_file_name_from_url(std::string_view url);

} // namespace plugin_support
