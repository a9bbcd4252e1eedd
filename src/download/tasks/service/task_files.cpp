#include "download/tasks/service/task_files.h"

#include "download/tasks/data_file/download_files.h"
#include "download/tasks/naming/safe_name.h"
#include "platform/files/file_info.h"
#include "plugin_support/files/temp_filename.h"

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

} // namespace

std::optional<std::string> find_task_files(std::string_view path) {
    const split_path given(path);
    const std::string found = given.folder + fit_name(given.name);
    if (!platform::get_file_info(cfg_file_name(found))) return std::nullopt;
    if (found != path && was_created_for_other_name(found, given.name)) return std::nullopt;
    return found;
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
