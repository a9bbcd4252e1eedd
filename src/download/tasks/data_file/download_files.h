#pragma once

#include "download/tasks/progress/progress_saver.h"
#include "plugin_support/files/file_ex.h"
#include "plugin_support/framework_client/asyn_io_handler.h"

#include <optional>

namespace ferrant {

// The two files of a download on the disk: the data file and the progress file. Both are named after the path
// that the finished file is to have. This class creates, moves, resizes and deletes them in an order that
// lets a crash at any moment lose no download: the progress file is there first and goes last, and it never
// names bytes that the data file lacks. A kill or a power cut can leave these files of a download to "X":
//
//   X.vq.cfg and X.vq     The next task for X continues them, and fetches what X.vq lacks.
//   X.vq.cfg              X.vq was not created yet, has gone in the power cut, or was just deleted. The next
//                         task deletes the progress file and starts over.
//   X.vq.cfg and X        X is finished. The next task deletes the progress file and takes another name.
//   an empty X.vq.cfg,    A small download had saved nothing before the power cut. The next task deletes
//     perhaps with X.vq   these files and starts over.
//   ~X.vq.cfg.tmp         A progress file was being written. The next one takes its place.
//
// One that was moving from X to Y has X.vq or Y.vq and, until the end, a progress file for each. That without
// data is the second case. It is free_name that deletes what the next task does not continue.
//
// Failures throw a file_exception. Before the data file is moved, resized or deleted, the disk cache must
// have closed it. Frame thread only.
class download_files final : private plugin_support::asyn_io_handler {
public:
    // Called when the data file has got its size in the background: with 0, or with the system's error.
    using sized_callback = std::function<void(std::uint32_t error)>;

    // The record must outlive this object.
    download_files(cfgdata_info& record, sized_callback on_sized,
                   progress_saver::failure_callback on_save_failed)
        : record_(record), on_sized_(std::move(on_sized)), on_save_failed_(std::move(on_save_failed)) {}

    const std::string& path() const { return path_; } // empty while there are no files
    std::string data_path() const { return data_path_for(path_); }
    progress_saver* saver() { return saver_ ? &*saver_ : nullptr; } // null while the progress file is closed
    bool is_sizing() const { return sizing_ != nullptr; }           // the sized_callback is still to come

    // Creates both files as the record describes them; neither may exist. A known size is set, in the
    // background if it is large.
    void create(const std::string& path);
    // Moves existing files to the path and makes them fit the record again. A known size is set like by
    // create. With an unknown one the data file is emptied, unless its data is to be kept.
    void recreate(const std::string& path, bool keep_data);
    // Opens the files of an earlier run and fills the record. What a short data file lacks is taken out of
    // it. Returns no_task_error, or why the download cannot be continued; it does not throw.
    task_error open(const std::string& path);

    // Cuts the data file to the size, gives it its final path and deletes the progress file. After a failure
    // the download can still be continued.
    void finish(const std::string& final_path, std::uint64_t size);
    // Closes and deletes both files. It does not throw.
    void remove();
    // Closes the progress file without a save.
    void close_progress_file() { saver_.reset(); }
    // Writes a save that is still owed, closes the progress file and stops waiting for the data file's size.
    void close();

private:
    void on_io_complete(plugin_support::asyn_io_operation* operation) override;

    std::string data_path_for(const std::string& path) const;
    void occupy(const std::string& path,
                const std::function<void(const std::string& data_path)>& put_data_file);
    void keep_saving(cfgfile_manager file);
    void empty_data_file();
    void set_size_of(plugin_support::file_ex data);
    void stop_sizing() { delete_operation(std::exchange(sizing_, nullptr)); }

    cfgdata_info& record_;
    const sized_callback on_sized_;
    const progress_saver::failure_callback on_save_failed_;
    std::string path_;
    std::optional<progress_saver> saver_;
    plugin_support::asyn_io_operation* sizing_ = nullptr;
};

// Returns true if the download at `path` has a readable progress file, and its caller did not give it this
// name.
bool was_created_for_other_name(const std::string& path, std::string_view name);

// Deletes the data file of the download at `path`, or the files in its data folder, then its progress file.
// Without ".vq", only a plain file counts as its data. Deletes nothing if the progress file is missing or in
// use. Returns false, and logs why, on failure.
bool delete_task_files(const std::string& path);

} // namespace ferrant
