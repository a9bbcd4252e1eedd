#include "download/tasks/service/task_files.h"

#include "download/tasks/data_file/download_files.h"
#include "download/tasks/naming/safe_name.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "plugin_support/files/temp_filename.h"

#include <algorithm>

namespace ferrant {
namespace {

using plugin_support::cfg_file_name;

struct split_path {
    explicit split_path(std::string_view path)
        : folder(path.substr(0, path.find_last_of("\\/") + 1)), name(path.substr(folder.size())) {}

    std::string folder; // with its last separator
    std::string name;
};

void read_record(const std::string& path, cfgdata_info& record) {
    cfgfile_manager(cfg_file_name(path), cfgfile_manager::access::read_only).read_cfg(record);
}

// Returns true if the data is kept in several files "<data_path>.*", as the media module does with a stream.
bool has_data_in_parts(const std::string& data_path) {
    const split_path data(data_path);
    if (data.name.find_first_of("*?") != data.name.npos) return false; // it would match other files
    const auto found = platform::list_directory(data.folder, data.name + ".*");
    // The first match stands for the progress file.
    return found && std::count_if(found->begin() + 1, found->end(),
                                  [](const auto& entry) { return !entry.info.is_directory(); }) >= 2;
}

} // namespace

std::optional<std::string> find_task_files(std::string_view path) {
    const split_path given(path);
    const std::string found = given.folder + fit_name(given.name);
    if (!platform::get_file_info(cfg_file_name(found))) return std::nullopt;
    if (found != path && was_created_for_other_name(found, given.name)) return std::nullopt;
    return found;
}

bool has_task_data(const std::string& path) {
    cfgdata_info record;
    read_record(path, record);
    const std::string data_path = record.uses_temp_suffix ? plugin_support::data_file_name(path) : path;
    const auto info = platform::get_file_info(data_path);
    if (!info) return has_data_in_parts(data_path);
    // No task creates a link, or a folder without the suffix.
    return !info->is_link() && (record.uses_temp_suffix || !info->is_directory());
}

bool delete_known_task_files(const std::string& path) {
    cfgdata_info record;
    read_record(path, record); // only that proves the files to be a task's
    return delete_task_files(path);
}

task_urls read_task_urls(const std::string& path) {
    cfgdata_info record;
    read_record(path, record);
    return {record.origin_url, record.referrer};
}

void write_task_urls(const std::string& path, task_urls urls) {
    cfgfile_manager file(cfg_file_name(path), cfgfile_manager::access::read_write);
    cfgdata_info record;
    file.read_cfg(record);
    record.origin_url = std::move(urls.url);
    record.referrer = std::move(urls.referrer);
    file.write_cfg(record);
}

} // namespace ferrant
