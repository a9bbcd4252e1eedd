#pragma once

#include "download/tasks/data_file/data_file_handler.h"
#include "download/tasks/data_file/download_files.h"
#include "download/tasks/data_file/first_part.h"
#include "download/tasks/data_file/output_waiters.h"
#include "download/tasks/data_file/size_judge.h"
#include "download/tasks/naming/file_namer.h"
#include "interfaces/cache/data_output.h"
#include "interfaces/dispatcher/undownload_ranges_getter.h"

namespace ferrant {

// The files of one download, as the pipes, the dispatcher and the task engine see them. It decides when they
// are created, what they are called and which size they have, passes received bytes on to the data file
// handler, and gives the finished file its name. The engine learns of all this through the messages of
// engine_messages.h.
//
// The handler is made at the first write, or when a task is continued; the files follow as soon as the task
// has a name, a folder and a size that is believed. Once the task has an error code, or its files are
// finished or closed, writes are ignored and never blocked. Frame thread only.
class data_file_manager final
    : public plugin_support::counted<plugin_support::CUnknownMultiThread, IDataOutput,
                                     IUndownloadRangesGetter, IDataOutputEvents> {
public:
    // All four must outlive the manager.
    data_file_manager(task_information& info, task_parameters& parameters,
                      plugin_support::asyn_message_handler& engine, const name_sources& sources);
    ~data_file_manager() override { close_files(); }

    // For pipes, the dispatcher and the disk cache.
    HRESULT Advise(IDataOutputEvents* sink) override;
    HRESULT Unadvise(IDataOutputEvents* sink) override;
    HRESULT Write(std::uint64_t position, std::uint64_t length, const void* data, tagSTRING url) override;
    std::int32_t IsBlocked() override;
    HRESULT GetPath(IStringSetter* path) override;
    HRESULT GetUndownloadRanges(IRangesSetter* setter, std::uint64_t* file_size) override;
    HRESULT OnWritable() override;

    // Takes bytes from a source. An empty write, which must be at position 0, only prepares the files.
    void write(const file_piece& piece, std::string_view url);

    // The life of the files.

    // Opens the files of a continued task. Returns the task's error code. The files stay in any case.
    task_error open_continued_task();
    // Starts verifying the blocks of a continued task; one that is whole already becomes complete.
    void new_bcid_operation();
    // Creates the files once name, folder and size allow it, or resizes them after a change of size.
    void prepare_files();
    // Does the same for a download that has just got its folder, after dropping the hub's BCIDs and all
    // receivers if only the origin is used now.
    void prepare_after_mode_change();
    bool is_creation_pending() const { return files_.is_sizing(); }
    // Starts writing all that was received to the data file.
    void flush();
    // Posts message_writes_done when all that was received is on the disk. Does nothing while a creation is
    // pending: ask again after its message_file_result.
    void request_completion();
    // Forgets all that was received. The files are made ready for the new size at the next write.
    void reset_files();
    // Returns true if every byte is verified and on the disk. Ask when message_complete arrives: if a message
    // before it has changed that, another message_complete follows.
    bool is_complete() const { return handler_ && handler_->is_complete(); }
    // Gives the complete data file its final name and deletes the progress file. Returns false, and posts the
    // error, if that fails; the download can then be continued.
    bool finish_files();
    // Saves the progress and closes the files for good. What is not on the disk yet is lost.
    void close_files();
    // Deletes both files, so that the next run begins from nothing.
    void delete_files();

    // The file size.

    // Judges a size that a pipe announces, and takes it if it is accepted. `is_page` is true if the response
    // looks like a web page.
    size_verdict set_file_size(std::uint64_t size, bool is_page);
    // Takes the size from the hub or the caller.
    void set_known_size(std::uint64_t size);
    // Makes the bytes received so far the whole file, because a source without a size has ended.
    void set_size_from_downloaded();
    bool is_waiting_for_hub() const { return sizes_.is_waiting_for_hub(); }

    // The hub and the content ids.

    void set_hub_done() { sizes_.set_hub_done(); } // it has answered or failed
    void set_created_by_cid() { sizes_.set_created_by_cid(); }
    // Takes the block size that belongs to this file size.
    void set_block_size(std::uint64_t file_size);
    // Takes the hub's BCIDs, and posts the results for the blocks that are finished already.
    void apply_hub_bcids(std::int32_t gcid_level, std::span<const content_id> bcids,
                         std::uint32_t block_size);
    void discard_hub_bcids();
    // Calculates the CID of a pre-download task into the task information. Returns false if that has one
    // already, or if the samples cannot be read yet.
    bool compute_local_cid();
    content_id calc_gcid() const { return ferrant::calc_gcid(record_.verified_bcids); }
    // Returns the sources that delivered the samples of the CID.
    std::vector<std::string> cid_urls() const;
    range_queue get_verified_ranges() const {
        return handler_ ? handler_->get_verified_ranges() : range_queue();
    }
    bool is_verified(range r) const { return handler_ && handler_->get_verified_ranges().contains(r); }

    // Error correction. Without a handler these do nothing.

    // Returns the bytes of a block.
    range block_range(std::uint32_t index) const {
        return record_.verified_bcids.block_range(index, file_.get_file_size());
    }
    // Has the bytes of a block assembled and verified before they are stored.
    void hold_range(range block);
    // Ends that, and deletes what was assembled of the block.
    void discard_range(range block);
    // Ends it for all blocks.
    void reset_receivers(bool delete_simple_receivers);
    // Stores what was assembled of the held blocks, each from the source that has delivered most of it.
    void settle_receivers();
    std::vector<source_ranges> collect_source_ranges(range block) const;
    // Takes the ranges back, so that they are fetched again.
    void discard_ranges(const range_queue& ranges);
    // Accepts a block whose check has failed. Returns false if its bytes were taken back since.
    bool accept_failed_block(std::uint32_t index);
    // Takes back what all other sources delivered.
    void keep_only_source(std::string_view url);
    // Takes back what these sources delivered of blocks that are not verified.
    void drop_sources(const std::vector<std::string>& urls);
    // Has repeated blocks from this source compared (message_origin_status). An empty URL ends that.
    void set_origin_url(std::string url);
    // Record the source that the task has settled on.
    void set_kind_origin(std::string url, std::string referrer);
    void set_kind_other(std::string url, std::string referrer);
    bool is_origin_failed() const { return origin_failed_; }
    void set_origin_failed(bool failed) { origin_failed_ = failed; }

    // The names that the client asks for. While one is not set, its getter returns the file's name.
    void set_name(std::string name);
    std::string get_name() const { return name_or_current(record_.forced_name); }
    void set_alt_name(std::string name);
    std::string get_alt_name() const { return name_or_current(record_.alternative_name); }

    const file_information& file() const { return file_; }
    // The progress record, for its statistic and for reports. Call `save` after changing it.
    cfgdata_info& record() { return record_; }
    // Owes a save of the progress file, if that is open.
    void save();

    // Returns the read buffer. With `detach` the manager gives it up: the caller may then put it over the
    // finished file.
    com_ptr<read_buffer> get_read_buffer(bool detach = false);

private:
    bool ignores_writes() const { return closed_ || info_.error.error_code != no_task_error; }
    void make_handler();
    void close_handler();
    task_error open_from_progress_file();

    bool needs_preparation();
    void create_files();
    void fill_record();
    void on_data_file_sized(std::uint32_t error);
    void open_data_file();
    void fail_files(task_error error);
    void fail(task_error error);
    std::string choose_final_name();

    void set_kind(source_kind kind);
    std::string name_or_current(const std::string& name) const;

    task_information& info_;
    file_information& file_ = *info_.file_info_ptr();
    task_parameters& parameters_;
    const engine_messenger engine_;

    cfgdata_info record_;
    size_judge sizes_{info_, parameters_};
    file_namer namer_;
    download_files files_;
    com_ptr<read_buffer> buffer_;
    std::optional<data_file_handler> handler_;
    output_waiters waiters_{*this};
    folderless_bytes folderless_; // until they can be written

    bool origin_failed_ = false;
    bool first_write_pending_ = true;
    bool reset_done_ = false;
    bool closed_ = false;
};

} // namespace ferrant
