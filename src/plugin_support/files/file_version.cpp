#include "plugin_support/files/file_version.h"

namespace plugin_support {

std::string file_version_string(std::string_view path) {
    std::uint16_t major, minor, build, revision;
    if (!file_version(path, major, minor, build, revision)) return {};
    std::string text = std::to_string(major);
    for (const std::uint16_t number : {minor, build, revision}) text += '.' + std::to_string(number);
    return text;
}

} // namespace plugin_support
