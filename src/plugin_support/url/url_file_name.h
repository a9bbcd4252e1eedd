#pragma once

#include <string>
#include <string_view>

namespace plugin_support {

// The name that a download of the URL gets on disk, in UTF-8 and without anything that no name may hold:
// "index.html" when the URL has none.
std::string get_file_name_from_url(std::string_view url);

} // namespace plugin_support
