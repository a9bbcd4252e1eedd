#include "plugin_support/files/file_version.h"

#include "platform/process/module.h"

namespace plugin_support {

bool file_version(std::string_view path, std::uint16_t& major, std::uint16_t& minor, std::uint16_t& build,
                  std::uint16_t& revision) {
    const auto version = platform::read_file_version(path);
    if (!version) return false;
    major = version->major;
    minor = version->minor;
    build = version->build;
    revision = version->revision;
    return true;
}

std::string file_version_string(std::string_view path) {
    std::uint16_t major, minor, build, revision;
    if (!file_version(path, major, minor, build, revision)) return {};
    std::string text = std::to_string(major);
    for (const std::uint16_t number : {minor, build, revision}) text += '.' + std::to_string(number);
    return text;
}

} // namespace plugin_support
