#include "client/machine/folder_checks.h"

#include "client/account/data_files.h"
#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "platform/files/path.h"
#include "platform/files/real_path.h"
#include "platform/files/volume.h"
#include "platform/process/module.h"
#include "platform/text/text.h"
#include "plugin_support/files/paths.h"

#include <algorithm>
#include <string>

namespace client {
namespace {

constexpr std::string_view home = GetMostFreeFixedDrive();

// Returns true for con, aux, nul, prn, com0 to com9 and lpt0 to lpt9.
bool is_device_name(std::string_view name) {
    const std::string lower = platform::to_lower(name);
    const auto is_one_of = [](std::string_view text, std::initializer_list<std::string_view> names) {
        return std::ranges::find(names, text) != names.end();
    };
    if (lower.size() == 4 && lower[3] >= '0' && lower[3] <= '9')
        return is_one_of(std::string_view(lower).substr(0, 3), {"com", "lpt"});
    return is_one_of(lower, {"con", "aux", "nul", "prn"});
}

// Returns the kind of volume that holds the path, which need not exist.
std::string file_system_of(std::string path) {
    auto volume = platform::get_volume_info(path);
    while (!volume && path.size() > home.size()) {
        path.resize(std::max(path.rfind('\\'), home.size()));
        volume = platform::get_volume_info(path);
    }
    return volume ? volume->file_system : "";
}

// Returns true for a folder in the checkout that the program was built in. An installed one has none.
bool is_in_checkout(std::string_view path) {
    // The build puts a link to the checkout's folder "service" beside the program.
    const std::string programs = plugin_support::get_exe_dir();
    const auto service = platform::resolve_links(programs + "service");
    if (!service) return false;
    const std::string checkout = plugin_support::get_parent_path(*service);
    return !platform::is_within(checkout, programs) && platform::is_within(path, checkout);
}

} // namespace

bool DriveHasSpaceInfo(std::string_view path) {
    return path.size() > 1 && path[1] == ':' &&
           platform::get_volume_info(std::string(path.substr(0, 2)) + '\\').has_value();
}

bool IsValidFolderPath(std::string_view path) {
    return DriveHasSpaceInfo(path) && path.find_first_of(":*?\"<>|", 2) == path.npos &&
           IsFreeOfDeviceNames(path);
}

bool IsFreeOfDeviceNames(std::string_view path) {
    while (!path.empty()) {
        const std::string_view name = path.substr(0, path.find_first_of("\\/"));
        if (is_device_name(name)) return false;
        path.remove_prefix(std::min(path.size(), name.size() + 1));
    }
    return true;
}

bool IsFolderBelowDriveRoot(std::string_view path) {
    constexpr std::size_t root_length = 3;
    const auto full = platform::full_path(path);
    return full && full->size() > root_length && DriveHasSpaceInfo(path);
}

std::optional<bool> IsFolderEmpty(std::string_view path) {
    const auto listing = platform::list_directory(path);
    if (!listing) return std::nullopt;
    return listing->complete() && std::ranges::all_of(*listing, [](const auto& entry) {
               return entry.name == "." || entry.name == "..";
           });
}

bool HoldsOwnData(std::string_view path) {
    using platform::is_within;
    const std::string data = GetDataFolder(/*common=*/false);
    const std::string common_data = platform::find_folder(platform::known_folder::common_data).value_or(data);
    return is_within(home, path) || is_within(data, path) || is_within(path, data) ||
           is_within(common_data, path) || is_within(path, common_data) ||
           is_within(platform::program_path(), path) || is_in_checkout(path);
}

bool IsFolderWritable(std::string_view path) {
    platform::unique_handle probe;
    for (int number = 0; !probe; ++number) {
        const std::string name = "tolvane" + (number == 0 ? "" : std::to_string(number)) + ".ini";
        probe =
            platform::open_file(std::string(path) + '\\' + name, {.access = platform::access_write,
                                                                  .disposition = platform::create_new,
                                                                  .flags = platform::flag_delete_on_close});
        if (!probe && platform::last_error() != platform::file_exists) return false;
    }
    return true;
}

std::optional<std::string> from_typed_path(std::string_view typed) {
    const std::string start = typed.starts_with("~/") ? platform::to_native_text(home).value_or("") : "";
    if (!start.empty()) typed.remove_prefix(1);
    if (!typed.starts_with('/')) return std::nullopt;
    const auto path = platform::from_native_path(start + std::string(typed));
    return path ? platform::resolve_links(*path) : std::nullopt;
}

folder_fault prepare_sync_folder(const std::string& path) {
    using enum folder_fault;
    if (!IsValidFolderPath(path)) return invalid_path;
    if (platform::equal_ignoring_case(file_system_of(path), "HFS")) return hfs_volume;
    if (!IsFolderBelowDriveRoot(path) || HoldsOwnData(path)) return not_allowed;
    if (!platform::create_directory_tree(path)) return cannot_create;
    const auto is_empty = IsFolderEmpty(path);
    if (!is_empty || !IsFolderWritable(path)) return cannot_write;
    return *is_empty ? none : not_empty;
}

} // namespace client
