#include "download/tasks/progress/left_files.h"

#include "download/tasks/progress/cfgfile_manager.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "plugin_support/files/files.h"
#include "plugin_support/files/temp_filename.h"

#include <algorithm>

namespace ferrant {
namespace {

using plugin_support::cfg_file_name;
using plugin_support::data_file_name;

// Returns true if the data is kept in several files "<data_path>.*", as the media module does with a stream.
bool has_data_in_parts(const std::string& data_path) {
    const std::size_t name_start = data_path.find_last_of("\\/") + 1;
    const std::string name = data_path.substr(name_start);
    if (name.find_first_of("*?") != name.npos) return false; // it would match other files
    const auto found = platform::list_directory(data_path.substr(0, name_start), name + ".*");
    // The first match stands for the progress file.
    return found && std::count_if(found->begin() + 1, found->end(),
                                  [](const auto& entry) { return !entry.info.is_directory(); }) >= 2;
}

bool is_plain_file(const platform::file_info& info) {
    return !info.is_directory() && !info.is_link() && !info.is_special;
}

} // namespace

bool has_task_data(const std::string& path) {
    cfgdata_info record;
    cfgfile_manager(cfg_file_name(path), cfgfile_manager::access::read_only).read_cfg(record);
    const std::string data_path = record.uses_temp_suffix ? data_file_name(path) : path;
    const auto info = platform::get_file_info(data_path);
    if (!info) return has_data_in_parts(data_path);
    // No task creates a link, or a folder without the suffix.
    return !info->is_link() && (record.uses_temp_suffix || !info->is_directory());
}

void delete_crash_remains(const std::string& path) {
    const std::string progress = cfg_file_name(path), data = data_file_name(path);
    const auto progress_info = platform::get_file_info(progress);
    if (!progress_info || !is_plain_file(*progress_info)) return;
    const auto data_info = platform::get_file_info(data);
    try {
        if (progress_info->size != 0) {
            if (data_info || has_task_data(path)) return;
        } else if (data_info) {
            if (!is_plain_file(*data_info) || data_info->size > max_small_size) return;
            // Another process may have started over meanwhile.
            const cfgfile_manager claimed(progress, cfgfile_manager::access::read_write);
            if (claimed.length() != 0) return;
            plugin_support::delete_file(data);
        }
        delete_cfg_file(progress);
        platform::flush_folder_of(progress); // or it could come back beside the data of the next download
    } catch (const std::runtime_error&) {
        // It is no progress file, or in use. So the name is taken.
    }
}

} // namespace ferrant
