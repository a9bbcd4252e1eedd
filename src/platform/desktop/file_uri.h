// URIs of local files, such as "file:///home/ann/My%20files", by which desktops name them. The paths are
// Linux paths.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

std::string to_file_uri(std::string_view native);

// Returns nullopt for anything but the URI of a local file.
std::optional<std::string> from_file_uri(std::string_view uri);

} // namespace platform
