#include "platform/desktop/folder_icon.h"

#include "platform/files/path.h"
#include "platform/process/start_program.h"

#include <vector>

namespace platform {
namespace {

constexpr std::uint32_t max_wait = 5000; // ms
constexpr const char* picture_attribute = "metadata::custom-icon";
constexpr const char* name_attribute = "metadata::custom-icon-name";

// Returns what `gio` writes, or nullopt if it fails.
std::optional<std::string> run_gio(const std::vector<std::string>& arguments) {
    auto result = run_program("gio", arguments, max_wait);
    if (!result || result->exit_code != 0) return std::nullopt;
    return std::move(result->output);
}

} // namespace

std::optional<std::string> folder_icon(std::string_view folder) {
    const auto native = native_path(folder);
    if (!native) return std::nullopt;
    const auto output =
        run_gio({"info", "-a", std::string(picture_attribute) + "," + name_attribute, *native});
    if (!output) return std::nullopt;
    for (const std::string attribute : {picture_attribute, name_attribute}) {
        const std::string start = "\n  " + attribute + ": ";
        const std::size_t found = output->find(start);
        if (found == output->npos) continue;
        const std::size_t value = found + start.size();
        return output->substr(value, output->find('\n', value) - value);
    }
    return "";
}

bool set_folder_icon(std::string_view folder, const std::string& picture) {
    const auto native = native_path(folder);
    if (!native) return false;
    if (picture.empty()) return run_gio({"set", "-d", *native, picture_attribute}).has_value();
    return run_gio({"set", *native, picture_attribute, picture}).has_value();
}

} // namespace platform
