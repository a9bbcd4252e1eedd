#include "download/tasks/data_file/data_file_manager.h"

#include "download/tasks/data_file/file_errors.h"
#include "download/tasks/data_file/state_codes.h"
#include "download/tasks/naming/safe_name.h"
#include "platform/debug_text.h"
#include "platform/error.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/base/exceptions.h"
#include "plugin_support/com/string_setter.h"

namespace ferrant {

using platform::catch_bad_alloc;
using plugin_support::file_exception;

data_file_manager::data_file_manager(task_information& info, task_parameters& parameters,
                                     plugin_support::asyn_message_handler& engine,
                                     const name_sources& sources)
    : counted("data_file_manager"), info_(info), parameters_(parameters), engine_(engine),
      namer_(parameters, info, record_, sources),
      files_(
          record_, [this](std::uint32_t error) { on_data_file_sized(error); },
          [this](task_error error) { engine_.post_file_result(file_operation::write_file, error); }) {}

HRESULT data_file_manager::Advise(IDataOutputEvents* sink) {
    return catch_bad_alloc([&] { waiters_.add(sink); });
}

HRESULT data_file_manager::Unadvise(IDataOutputEvents* sink) {
    waiters_.remove(sink);
    return S_OK;
}

HRESULT data_file_manager::OnWritable() {
    const com_ptr<IDataOutput> alive(this); // a pipe may end the task
    return catch_bad_alloc([&] { waiters_.wake_all(); });
}

HRESULT data_file_manager::Write(std::uint64_t position, std::uint64_t length, const void* data,
                                 tagSTRING url) {
    const com_ptr<IDataOutput> alive(this); // the task's client may end it at the first write
    const file_piece piece{{position, length}, static_cast<const char*>(data)};
    if (failed(catch_bad_alloc([&] { write(piece, url.view()); }))) fail(error_cannot_write);
    return S_OK;
}

std::int32_t data_file_manager::IsBlocked() {
    if (ignores_writes()) return 0;
    if (file_.get_folder().empty()) {
        folderless_.set(file_.get_received().total_length());
        if (!folderless_.may_grow()) return 1;
    }
    return waiters_.is_cache_full();
}

HRESULT data_file_manager::GetPath(IStringSetter* path) {
    return catch_bad_alloc([&] { return plugin_support::return_string(file_.get_full_path(), path); });
}

HRESULT data_file_manager::GetUndownloadRanges(IRangesSetter* setter, std::uint64_t* file_size) {
    return catch_bad_alloc([&] {
        *file_size = file_.get_file_size();
        range_queue missing(range(0, *file_size != 0 ? *file_size : range::open));
        if (*file_size != 0 && handler_) missing.subtract(file_.get_received());
        if (closed_) missing.clear();
        const tagRANGE_ARRAY array = plugin_support::range_queue_to_array(missing);
        return setter->SetRanges(array.count, array.items);
    });
}

void data_file_manager::write(const file_piece& piece, std::string_view url) {
    vorhelm_assert(piece.where.length() != 0 || piece.where.pos() == 0);
    if (closed_) return;
    namer_.note_first_source(url);
    if (std::exchange(first_write_pending_, false)) {
        if (parameters_.is_continued_task) info_.state = result_state::data_flowing;
        engine_.send_first_write();
    }
    if (!handler_ && !ignores_writes()) make_handler();
    prepare_files();
    if (ignores_writes() || piece.where.length() == 0) return;
    handler_->write(piece, url);
    namer_.sniff_header(piece.where, piece.data);
}

void data_file_manager::make_handler() {
    if (!parameters_.is_continued_task || reset_done_) {
        handler_.emplace(engine_, file_, record_, *get_read_buffer());
    } else if (const task_error error = open_from_progress_file(); error != no_task_error) {
        fail(error);
    } else {
        handler_->new_bcid_operation();
    }
}

void data_file_manager::close_handler() {
    handler_.reset();
    folderless_.set(0);
    if (buffer_) std::exchange(buffer_, nullptr)->close();
}

com_ptr<read_buffer> data_file_manager::get_read_buffer(bool detach) {
    if (!buffer_) buffer_ = com_ptr<read_buffer>::attach(new read_buffer);
    if (!detach) return buffer_;
    buffer_->detach();
    return std::exchange(buffer_, nullptr);
}

task_error data_file_manager::open_continued_task() {
    vorhelm_assert(parameters_.is_continued_task);
    return open_from_progress_file();
}

task_error data_file_manager::open_from_progress_file() {
    vorhelm_assert(!handler_);
    if (const std::string name = file_.get_file_name(), cut = fit_name(name); cut != name) {
        // The files have the cut name, which they may also have got from another long one.
        if (was_created_for_other_name(file_.get_folder() + cut, name)) return error_progress_file_missing;
        file_.set_file_name(cut);
    }
    if (const task_error error = files_.open(file_.get_full_path()); error != no_task_error) return error;
    if (record_.kind == source_kind::other) parameters_.mode = resource_mode::single_mirror;
    if (record_.kind == source_kind::origin) parameters_.mode = resource_mode::origin_only;
    parameters_.uses_temp_suffix = record_.uses_temp_suffix;
    parameters_.is_name_given = record_.is_name_given;
    if (record_.ranges.total_of(parameters_.url.get().to_normalized_string_no_user()) != 0)
        info_.is_data_started = true;
    file_.set_file_size(record_.file_size);
    file_.set_created(true);
    handler_.emplace(engine_, file_, record_, *get_read_buffer(), files_.data_path(), *files_.saver());
    if (record_.kind == source_kind::other || record_.kind == source_kind::origin) discard_hub_bcids();
    return no_task_error;
}

void data_file_manager::new_bcid_operation() {
    if (handler_) handler_->new_bcid_operation();
}

bool data_file_manager::needs_preparation() {
    if (!handler_ || is_creation_pending() || ignores_writes()) return false;
    if (file_.is_created()) return file_.get_file_size() != record_.file_size || !files_.saver();
    return !file_.get_file_name().empty() && !file_.get_folder().empty() && !sizes_.holds_files_back();
}

void data_file_manager::prepare_files() {
    if (!needs_preparation()) return;
    const bool is_first_time = !file_.is_created();
    if (parameters_.is_name_given && record_.name.empty()) record_.name = file_.get_file_name(); // uncut
    namer_.choose_file_name(sizes_.is_created_by_cid());
    create_files();
    if (is_first_time && file_.is_created())
        engine_.post_file_result(file_operation::create_file, no_task_error);
}

void data_file_manager::prepare_after_mode_change() {
    if (parameters_.mode == resource_mode::origin_only) {
        discard_hub_bcids();
        reset_receivers(true);
    }
    prepare_files();
    OnWritable(); // more than the first part may come now
}

// Creates the files, or brings those that exist to the current name and size. Afterwards they are ready,
// their creation is pending, or the task has failed.
void data_file_manager::create_files() {
    const bool exist = !files_.path().empty();
    report_state(info_.channel, file_state::creating_files);
    if (!exist) info_.state = result_state::creating_files;
    if (file_.get_full_path() != files_.path()) namer_.make_name_unique();
    fill_record();
    file_.set_created(false);
    try {
        if (exist) {
            handler_->release_file();
            files_.recreate(file_.get_full_path(), !file_.get_received().ranges().empty());
        } else {
            files_.create(file_.get_full_path());
        }
    } catch (const file_exception& failure) {
        platform::write_debug_text("cannot create " + file_.get_full_path() + ": " + failure.what());
        report_system_error(info_.channel, failure.code());
        return fail_files(failure.code() == platform::disk_full ? error_disk_full : error_cannot_write);
    }
    if (!is_creation_pending()) open_data_file();
}

void data_file_manager::fill_record() {
    record_.is_name_given = parameters_.is_name_given;
    record_.file_size = file_.get_file_size();
    record_.uses_temp_suffix = parameters_.uses_temp_suffix;
    record_.origin_url = parameters_.url.get().to_string();
    record_.referrer = parameters_.referrer.get().to_string();
}

void data_file_manager::on_data_file_sized(std::uint32_t error) {
    if (error != platform::no_error) {
        platform::write_debug_text(
            plugin_support::with_error_code("cannot create " + files_.data_path(), error));
        return fail_files(report_creation_error(info_.channel, error, record_.file_size, files_.path()));
    }
    if (!handler_) make_handler(); // the files were reset meanwhile
    if (record_.file_size == file_.get_file_size() && files_.saver())
        open_data_file();
    else
        create_files();
    if (file_.is_created()) engine_.post_file_result(file_operation::create_file, no_task_error);
}

void data_file_manager::open_data_file() {
    file_.set_created(true);
    folderless_.set(0);
    handler_->open(files_.data_path(), *files_.saver());
    report_state(info_.channel, file_state::files_created);
}

void data_file_manager::delete_files() {
    close_handler();
    files_.remove();
    file_.clear_received();
    file_.set_created(false);
}

void data_file_manager::fail_files(task_error error) {
    delete_files();
    fail(error);
}

void data_file_manager::fail(task_error error) {
    info_.error.error_code = error;
    engine_.post_file_result(file_operation::create_file, error);
}

void data_file_manager::flush() {
    if (handler_) handler_->flush();
}

void data_file_manager::request_completion() {
    if (is_creation_pending()) return;
    if (!handler_) return engine_.post_writes_done();
    handler_->settle_receivers();
    handler_->check_completion();
}

void data_file_manager::reset_files() {
    if (handler_ && handler_->is_awaiting_writes()) engine_.post_writes_done(); // none are left to wait for
    close_handler();
    files_.close_progress_file();
    file_.clear_received();
    record_.statistic.reset();
    record_.ranges.clear();
    record_.verified_bcids.clear();
    record_.hub_bcids.discard();
    reset_done_ = true;
}

bool data_file_manager::finish_files() {
    closed_ = true;
    try {
        if (!handler_ || !file_.is_created()) throw file_exception("no data file", platform::file_not_found);
        if (!is_complete()) throw file_exception("the data file is not complete");
        handler_->close_transfer();
        const std::string name = choose_final_name();
        files_.finish(file_.get_folder() + name, file_.get_file_size());
        file_.set_file_name(name);
        return true;
    } catch (const file_exception& failure) {
        platform::write_debug_text("cannot finish " + file_.get_full_path() + ": " + failure.what());
        report_system_error(info_.channel, failure.code());
        fail(error_disk_full);
        return false;
    }
}

// The data file is renamed only once, so that a failure finds it still beside its progress file.
std::string data_file_manager::choose_final_name() {
    const std::string name = file_.get_file_name();
    const bool is_taken = record_.uses_temp_suffix && platform::get_file_info(file_.get_full_path());
    return namer_.final_name(is_taken ? free_name(file_.get_folder(), name, true) : name);
}

void data_file_manager::close_files() {
    closed_ = true;
    files_.close(); // first: the handler takes its calculated BCIDs with it
    close_handler();
}

size_verdict data_file_manager::set_file_size(std::uint64_t size, bool is_page) {
    const bool has_files = file_.is_created() || is_creation_pending();
    const size_verdict verdict = sizes_.judge({size, is_page}, has_files, record_.hub_bcids.get_gcid_level());
    if (verdict == size_verdict::accept || verdict == size_verdict::changed) set_known_size(size);
    return verdict;
}

void data_file_manager::set_known_size(std::uint64_t size) {
    file_.set_file_size(size);
    if (handler_) handler_->size_changed();
}

void data_file_manager::set_size_from_downloaded() {
    file_.set_file_size(file_.get_received().total_length());
    if (handler_)
        handler_->size_settled();
    else
        engine_.post_complete();
}

void data_file_manager::set_block_size(std::uint64_t file_size) {
    if (handler_)
        handler_->set_block_size(calc_block_size(file_size));
    else
        record_.set_block_size(calc_block_size(file_size));
}

void data_file_manager::apply_hub_bcids(std::int32_t gcid_level, std::span<const content_id> bcids,
                                        std::uint32_t block_size) {
    // A later answer does not undo what the origin test has found.
    record_.hub_bcids.fill(origin_failed_ ? gcid_confirmed : gcid_level, bcids, block_size);
    if (handler_) handler_->check_against_hub();
}

void data_file_manager::discard_hub_bcids() {
    if (handler_)
        handler_->discard_hub_bcids();
    else
        record_.hub_bcids.discard();
}

bool data_file_manager::compute_local_cid() {
    const std::uint64_t size = file_.get_file_size();
    if (!parameters_.is_prev_download || info_.is_tcid_ok || size == 0 || !buffer_) return false;
    std::optional<content_id> cid;
    if (!file_.is_created()) {
        cid = calc_cid(size, [&](range sample, void* out) {
            return buffer_->transfer().read(out, sample, 0) == sample.length();
        });
    } else if (!cid_ranges_covered(size, record_.ranges.downloaded)) {
        flush();
    } else {
        try {
            cid = calc_cid_of_path(files_.data_path(), size);
        } catch (const file_exception& failure) {
            platform::write_debug_text("cannot read the CID of " + files_.data_path() + ": " +
                                       failure.what());
        }
    }
    if (cid) info_.cid = *cid;
    return info_.is_tcid_ok = cid.has_value();
}

std::vector<std::string> data_file_manager::cid_urls() const {
    return record_.ranges.urls_overlapping(get_cid_ranges(file_.get_file_size()));
}

void data_file_manager::hold_range(range block) {
    if (handler_) handler_->held().hold_range(block);
}

void data_file_manager::discard_range(range block) {
    if (!handler_) return;
    handler_->remove_receivers(
        [&](const simple_data_receiver& receiver) { return receiver.block() == block; });
    handler_->held().release_range(block);
}

void data_file_manager::reset_receivers(bool delete_simple_receivers) {
    if (!handler_) return;
    handler_->remove_receivers([&](const simple_data_receiver&) { return delete_simple_receivers; });
    handler_->held().release_all();
}

void data_file_manager::settle_receivers() {
    if (handler_) handler_->settle_receivers();
}

std::vector<source_ranges> data_file_manager::collect_source_ranges(range block) const {
    return handler_ ? handler_->receivers().collect_source_ranges(block) : std::vector<source_ranges>();
}

void data_file_manager::discard_ranges(const range_queue& ranges) {
    if (handler_) handler_->discard_ranges(ranges);
}

void data_file_manager::keep_only_source(std::string_view url) {
    if (handler_) handler_->keep_only_url(url);
}

bool data_file_manager::accept_failed_block(std::uint32_t index) {
    return handler_ && handler_->accept_failed_block(index);
}

void data_file_manager::drop_sources(const std::vector<std::string>& urls) {
    if (handler_) handler_->drop_unverified(urls);
}

void data_file_manager::set_origin_url(std::string url) {
    if (handler_) handler_->origin().set_check_source(std::move(url));
}

void data_file_manager::set_kind_origin(std::string url, std::string referrer) {
    if (!handler_) return;
    record_.origin_url = std::move(url);
    record_.referrer = std::move(referrer);
    set_kind(source_kind::origin);
}

void data_file_manager::set_kind_other(std::string url, std::string referrer) {
    if (!handler_) return;
    record_.other_url = std::move(url);
    record_.other_referrer = std::move(referrer);
    set_kind(source_kind::other);
}

void data_file_manager::set_kind(source_kind kind) {
    debug_assert(record_.ranges.by_url.size() <= 1);
    record_.kind = kind;
    if (!files_.saver()) return;
    // Bytes of this source may soon replace those of others on the disk, where an old record still names them
    // with their BCIDs. So this save, one in a task's life, is waited for.
    files_.saver()->save_later();
    if (!files_.saver()->write_owed_save()) files_.saver()->save_now(); // which reports the failure
}

void data_file_manager::set_name(std::string name) {
    record_.forced_name = std::move(name);
    save();
}

void data_file_manager::set_alt_name(std::string name) {
    record_.alternative_name = std::move(name);
    save();
}

std::string data_file_manager::name_or_current(const std::string& name) const {
    return name.empty() ? file_.get_file_name() : name;
}

void data_file_manager::save() {
    if (files_.saver()) files_.saver()->save_later();
}

} // namespace ferrant
