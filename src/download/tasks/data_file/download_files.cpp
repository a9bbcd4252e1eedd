#include "download/tasks/data_file/download_files.h"

#include "download/tasks/progress/left_files.h"
#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/base/exceptions.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/files/files.h"
#include "plugin_support/files/temp_filename.h"
#include "plugin_support/framework_client/file_device.h"

namespace ferrant {
namespace {

using plugin_support::cfg_file_name;
using plugin_support::data_file_name;
using plugin_support::file_ex;
using plugin_support::file_exception;

// The disk cache writes whole pages, so the data file is that much longer until it is finished.
std::uint64_t round_up_to_pages(std::uint64_t size) {
    std::uint32_t page = 0;
    plugin_support::module_frame->GetSlipSize(&page);
    return size + (page - size % page) % page;
}

platform::flushing flushing_of(const cfgdata_info& record) {
    const bool is_small = record.is_size_known() && record.file_size <= max_small_size;
    return is_small && record.ranges.downloaded.ranges().empty() ? platform::flushing::left_to_system
                                                                 : platform::flushing::now;
}

bool is_whole_file(const range_queue& downloaded, std::uint64_t size) {
    return size != 0 ? downloaded == range_queue(range(0, size)) : downloaded.ranges().empty();
}

void log_failure(const std::string& what, const std::exception& failure) {
    platform::write_debug_text("cannot " + what + ": " + failure.what());
}

// Makes what was renamed or deleted beside the path last through a power cut.
void flush_folder(const std::string& path) {
    if (!platform::flush_folder_of(path))
        log_failure("flush the folder of " + path,
                    file_exception("flush folder error", platform::last_error()));
}

// Deletes the progress file of the download at `path` for good: after a power cut, it could come back beside
// the data of a later download.
void delete_record(const std::string& path) {
    delete_cfg_file(cfg_file_name(path));
    flush_folder(path);
}

// Reads the progress file of the download at `path` without claiming it. Returns false if that fails.
bool peek_at_record(const std::string& path, cfgdata_info& record) {
    try {
        cfgfile_manager(cfg_file_name(path), cfgfile_manager::access::read_only).read_cfg(record);
        return true;
    } catch (const std::runtime_error&) {
        return false;
    }
}

// Returns what the progress file says, or true if it cannot be read.
bool uses_temp_suffix(const std::string& path) {
    cfgdata_info record;
    return !peek_at_record(path, record) || record.uses_temp_suffix;
}

// Deletes the files directly inside the folder, and then the folder if there were any.
void delete_data_folder(const std::string& folder) {
    const auto listing = platform::list_directory(folder);
    if (!listing) throw file_exception("list folder error", platform::last_error());
    bool deleted = false;
    for (const platform::directory_entry& entry : *listing) {
        if (entry.info.is_directory()) continue;
        plugin_support::delete_file(folder + '\\' + std::string(entry.name));
        deleted = true;
    }
    if (deleted && !platform::remove_directory(folder))
        throw file_exception("remove folder error", platform::last_error());
}

void delete_data(const std::string& data, bool has_suffix) {
    const auto info = platform::get_file_info(data);
    if (!info) return;
    if (!has_suffix && (info->is_directory() || info->is_link())) return; // the user's
    if (info->is_directory() && !info->is_link())
        delete_data_folder(data);
    else
        plugin_support::delete_file(data);
}

} // namespace

void download_files::create(const std::string& path) {
    debug_assert(path_.empty());
    file_ex data;
    // Not in the background, where it would replace a file that has taken the name meanwhile.
    occupy(path, [&](const std::string& name) { data = file_ex(name, file_ex::create_new); });
    if (record_.is_size_known()) set_size_of(std::move(data));
}

void download_files::recreate(const std::string& path, bool keep_data) {
    debug_assert(!path_.empty());
    debug_assert(!is_sizing());
    saver_.reset();
    if (path != path_) {
        const std::string old_path = path_;
        occupy(path, [&](const std::string& data) { plugin_support::rename_file(data_path(), data); });
        delete_record(old_path);
    } else {
        cfgfile_manager progress(cfg_file_name(path_), cfgfile_manager::access::read_write);
        progress.write_cfg(record_);
        keep_saving(std::move(progress));
    }
    if (record_.is_size_known())
        set_size_of(file_ex(data_path(), file_ex::open_existing));
    else if (!keep_data)
        empty_data_file();
}

// Makes the path that of the files: creates the progress file, then has the data file put beside it. After a
// failure nothing at the path belongs to this download.
void download_files::occupy(const std::string& path,
                            const std::function<void(const std::string& data_path)>& put_data_file) {
    keep_saving(cfgfile_manager(cfg_file_name(path), record_, flushing_of(record_)));
    try {
        put_data_file(data_path_for(path));
    } catch (const file_exception&) {
        saver_.reset();
        delete_cfg_file(cfg_file_name(path));
        throw;
    }
    path_ = path;
}

void download_files::empty_data_file() {
    const file_ex emptied(data_path(), file_ex::create_always);
}

void download_files::set_size_of(file_ex data) {
    vorhelm_assert(!is_sizing());
    const std::uint64_t size = round_up_to_pages(record_.file_size);
    if (size <= max_small_size) return data.set_length(size); // quicker than another thread
    data = {};
    sizing_ = create_operation(0);
    if (!sizing_) throw file_exception("createfile error", platform::not_enough_memory);
    plugin_support::asyn_resize_file(size, data_path(), *sizing_);
}

void download_files::on_io_complete(plugin_support::asyn_io_operation* operation) {
    vorhelm_assert(operation == sizing_);
    std::int32_t error = 0;
    std::uint32_t bytes = 0;
    operation->get()->GetIoResult(&error, &bytes);
    stop_sizing();
    on_sized_(static_cast<std::uint32_t>(error));
}

task_error download_files::open(const std::string& path) {
    vorhelm_assert(!saver_);
    bool has_record = false;
    try {
        cfgfile_manager progress(cfg_file_name(path), cfgfile_manager::access::read_write);
        progress.read_cfg(record_);
        has_record = true;
        const std::uint64_t length = file_ex(data_path_for(path), file_ex::open_existing).length();
        if (const range lost = range::between(length, range::open);
            record_.ranges.downloaded.intersects(lost)) {
            // Saved before anything is written: a longer file would hide the gap from the next run.
            record_.ranges.subtract_all(lost);
            progress.write_cfg(record_);
        }
        keep_saving(std::move(progress));
        path_ = path;
        return no_task_error;
    } catch (const cfgversion_error& failure) {
        log_failure("continue " + path, failure);
        return error_progress_file_too_new;
    } catch (const file_exception& failure) {
        log_failure("continue " + path, failure);
        return platform::means_missing(failure.code()) && !has_record ? error_progress_file_missing
                                                                      : error_cannot_continue;
    }
}

void download_files::finish(const std::string& final_path, std::uint64_t size) {
    vorhelm_assert(is_whole_file(record_.ranges.downloaded, size));
    const std::string data = data_path();
    const auto info = platform::get_file_info(data);
    // Written bytes are on the disk already. A length that was cut may not be, even if an earlier run did it.
    const bool is_on_disk = info && info->size == size && size != 0 && size == round_up_to_pages(size);
    if (!is_on_disk) {
        file_ex cut(data, file_ex::open_existing);
        if (cut.length() != size) cut.set_length(size);
        cut.flush();
    }
    if (final_path != data) plugin_support::rename_file(data, final_path);
    saver_.reset();
    const std::string progress = cfg_file_name(std::exchange(path_, {}));
    try {
        delete_cfg_file(progress);
    } catch (const file_exception& failure) { // the download is finished all the same
        log_failure("delete " + progress, failure);
    }
    flush_folder(final_path); // the client will rely on the file
}

void download_files::remove() {
    saver_.reset();
    stop_sizing();
    if (!path_.empty()) delete_task_files(std::exchange(path_, {}));
}

void download_files::close() {
    if (saver_) saver_->write_owed_save();
    saver_.reset();
    stop_sizing();
}

std::string download_files::data_path_for(const std::string& path) const {
    return record_.uses_temp_suffix ? data_file_name(path) : path;
}

void download_files::keep_saving(cfgfile_manager file) {
    saver_.emplace(std::move(file), record_, on_save_failed_);
}

bool was_created_for_other_name(const std::string& path, std::string_view name) {
    cfgdata_info record;
    return peek_at_record(path, record) && record.name != name;
}

bool delete_task_files(const std::string& path) {
    const bool has_suffix = uses_temp_suffix(path);
    const std::string data = has_suffix ? data_file_name(path) : path;
    try {
        {
            const cfgfile_manager unused(cfg_file_name(path), cfgfile_manager::access::read_write);
            delete_data(data, has_suffix);
        }
        delete_record(path);
        return true;
    } catch (const file_exception& failure) {
        log_failure("delete the files of " + path, failure);
        return false;
    }
}

} // namespace ferrant
