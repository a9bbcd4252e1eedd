/*
 * Drives one download task through its successive runs. on_start announces a run, creates its
 * dispatcher and starts fetching; a stop, a failure or the completed file then moves the control
 * state on, until exit records how the run ended. The owner hears of that end later, when a posted
 * message reaches on_exited. A restart wish outlasts the end and leads to a further message, which
 * replaces the run with a fresh one. exit_state_ tells whether the run has ended, and is_end_owed_
 * whether the owner must still be told.
 */
#include "download/tasks/engine/p2s_task_event_handler.h"

#include "download/pipes/server_protocols.h"
#include "download/tasks/engine/engine_states.h"
#include "download/tasks/engine/play_mode.h"
#include "download/tasks/engine/task_ids.h"
#include "download/tasks/reports/quality_report.h"
#include "platform/debug_text.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/files/temp_filename.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/url/url_for_log.h"

#include <algorithm>

namespace ferrant {
namespace {

using plugin_support::url_for_log;

constexpr std::uint32_t source_check_timer = 100;

// Returns milliseconds that the frame accepts: without this timer a dead server would never end its task.
std::uint32_t source_check_period() {
    constexpr std::int32_t max_seconds = 24 * 60 * 60 - 1;
    const std::int32_t seconds = plugin_support::module_setting.get_int("task_control", "timer_slice", 1);
    // A setting of 0 or less gives 1000, and 100000 is cut to 86399 seconds, which gives 86399000.
    return static_cast<std::uint32_t>(std::clamp(seconds, 1, max_seconds)) * 1000;
}

// Makes the records those of a task that continues its files, or that is new if there are none.
void reset_records(task_information& info, task_parameters& parameters) {
    file_information& file = *info.file_info_ptr();
    parameters.is_continued_task = file.is_created();
    parameters.is_restored = false;
    info.error = {};
    info.is_data_started = false;
    info.origin_supports_ranges = true;
    // A stream redirect may have overwritten this text, so the new run gets back the URL that the
    // task was given.
    info.url_text.set(parameters.url_text.get());
    // A created file keeps its received ranges, its size and the ids, since the next run continues
    // it.
    if (file.is_created()) return;
    if (parameters.mode == resource_mode::single_mirror) parameters.mode = resource_mode::all_sources;
    file.clear_received(); // they were only in the cache
    file.set_file_size(0);
    reset_ids(info, parameters.url.get());
}

} // namespace

// An error from opening a continued task's files is only stored here. The owner must not be called
// from the constructor, so on_start later turns the error into a failed run.
p2s_task_event_handler::p2s_task_event_handler(engine_owner& owner, task_information& info,
                                               task_parameters& parameters)
    : owner_(owner), info_(info), parameters_(parameters),
      run_(new task_run(*this, owner, info, parameters)) {
    reset_ids(info_, parameters_.url.get());
    if (parameters_.is_continued_task) restore();
}

void p2s_task_event_handler::restore() {
    info_.error.error_code = run_->files().open_continued_task();
    parameters_.is_restored = true;
}

void p2s_task_event_handler::on_message(std::uint32_t type, std::intptr_t, std::intptr_t) {
    // Handling a message can release held_owner_, for example in on_exited. Without this second
    // reference the owner, and the engine with it, could be destroyed in the middle of the call.
    const com_ptr<IUnknown> alive = owner_.hold();
    if (!alive) return;
    switch (type) {
    case message_request_cid: run_->request_cid(); break;
    case message_wind_down:
        // The run may have ended between the posting and now, for example through a write error,
        // and must not be wound down again.
        if (ctrl_state_ == STATE_STOPPING) wind_down();
        break;
    case message_fetch_whole_file:
        if (is_fetching()) run_->fetch_whole_file();
        break;
    case message_report_end: on_exited(); break;
    case message_restart:
        // Only a run whose end was reported may be replaced, because begin_next_run destroys it.
        if (exit_state_ && !is_end_owed_) begin_next_run();
        break;
    }
}

// Starting.

void p2s_task_event_handler::on_start() {
    // exit_state_ stays set after a run, which makes a later call do nothing. begin_next_run
    // clears it before it comes here.
    if (ctrl_state_ != STATE_IDLE || exit_state_) return;
    debug_assert(!is_end_owed_);
    held_owner_ = owner_.hold();
    debug_assert(held_owner_);
    platform::reset_event(info_.stop_event.get());
    info_.state = result_state::started;
    ctrl_state_ = STATE_RUNNING;
    is_end_owed_ = true;
    start_tick_ = platform::tick();
    // A run that was stopped before it began is still announced and ended, as the owner counts on
    // both events. The wish is cleared first, or on_exited would take it for one more restart.
    if (std::exchange(restart_, restart_wish::none) == restart_wish::run_and_stop) on_stop();
    run_->files().new_bcid_operation(); // also completes a continued file that is whole
    owner_.on_started();

    // A stop, queued or made from within on_started, has left STATE_STOPPING here, so nothing is
    // fetched and message_wind_down ends the run. A stored error wins over such a stop: exit sets
    // STATE_IDLE, and the wind-down message is then ignored.
    if (info_.error.error_code != no_task_error)
        fail_on_stored_error();
    else if (ctrl_state_ == STATE_RUNNING)
        start();
}

void p2s_task_event_handler::fail_on_stored_error() {
    const std::string progress_file = plugin_support::cfg_file_name(file_.get_full_path());
    const std::string data_file = plugin_support::data_file_name(file_.get_full_path());
    // Other errors get no line of their own, only the general one from exit.
    switch (info_.error.error_code) {
    case error_progress_file_missing:
        report_state(info_.channel, state::progress_file_missing, progress_file, data_file);
        break;
    case error_cannot_continue:
        report_state(info_.channel, state::cannot_continue, progress_file, data_file);
        break;
    case error_progress_file_too_new: report_state(info_.channel, state::progress_file_too_new); break;
    }
    failure_reason_ = "its files cannot be continued";
    info_.state = result_state::failed;
    exit(EXIT_FAILED);
}

void p2s_task_event_handler::start() {
    if (!run_->create_dispatcher()) {
        failure_reason_ = "there is no range dispatcher";
        return exit(EXIT_FAILED);
    }
    // A complete file needs no source, so the timer that fails a run without sources is not set. A
    // flag other than 0 also keeps on_file_complete and note_failure from reporting the end.
    if (file_.is_complete()) {
        parameters_.finished_flag = task_parameters::finished_by_engine;
    } else {
        report_state(info_.channel, state::started);
        set_timer(source_check_timer, source_check_period(), true);
    }
    apply_requested_mode(*run_->dispatcher(), info_, parameters_, owner_);
    run_->start_fetching();
}

void p2s_task_event_handler::continue_prev_download(const continue_record& record) {
    vorhelm_assert(parameters_.is_prev_download);
    // While the folder is empty, the dispatcher view offers only the first part and the priority
    // ranges. Setting it opens up the rest of the file.
    file_.set_folder(record.folder);
    if (!record.file_name.empty()) {
        file_.set_file_name(record.file_name);
        parameters_.is_name_given = true;
    }
    parameters_.mode_value = record.mode_value;
    parameters_.task_text.set(record.task_text);
    parameters_.is_prev_download = false;
    // A run that is winding down counts as not running: restart then only records the wish, and
    // the next run uses the new values.
    if (ctrl_state_ != STATE_RUNNING)
        restart();
    else if (is_fetching()) // else the run is just being announced, and will start with these values
        post_message(message_fetch_whole_file, 0, 0);
}

void p2s_task_event_handler::restart() {
    if (ctrl_state_ == STATE_IDLE && !exit_state_) return on_start();
    // While the engine is active, on_exited posts the restart message. Otherwise it is posted
    // here, and the stop event is reset at once so that nobody waiting on it takes the task for
    // ended. The test must come before restart_ is set, which itself makes is_active() true.
    if (!is_active()) {
        held_owner_ = owner_.hold();
        platform::reset_event(info_.stop_event.get());
        post_message(message_restart, 0, 0);
    }
    restart_ = restart_wish::run;
}

// The origin dies with the old run, so its options and flag are copied out first. The records are
// reset before the new run is built on them, and restore comes after that because it opens the
// files through the new run.
void p2s_task_event_handler::begin_next_run() {
    const request_options options = run_->origin().options;
    const bool client_flag = run_->origin().client_flag;
    reset_records(info_, parameters_);
    run_.reset(new task_run(*this, owner_, info_, parameters_));
    run_->origin().options = options;
    run_->origin().client_flag = client_flag;
    exit_state_.reset();
    owner_.reset_for_restart();
    if (parameters_.is_continued_task) restore();
    on_start();
}

// Ending.

void p2s_task_event_handler::on_stop() {
    // After restart() and then on_stop(), the current run ends, and the next one is announced and
    // stopped at once.
    if (restart_ == restart_wish::run) restart_ = restart_wish::run_and_stop;
    if (ctrl_state_ != STATE_RUNNING) return;
    ctrl_state_ = STATE_STOPPING;
    post_message(message_wind_down, 0, 0);
}

void p2s_task_event_handler::on_timeout(std::uint32_t) {
    if (ctrl_state_ == STATE_RUNNING && run_->no_source_left()) fail();
}

void p2s_task_event_handler::fail() {
    const std::string& reason = run_->origin().last_failure();
    // This has to precede the change of state: is_fetching() is true only in STATE_RUNNING, and
    // without it no statistics or failure report would be made.
    note_failure(reason.empty() ? "no source is left" : reason);
    ctrl_state_ = STATE_FAILING;
    wind_down();
}

// Call it while the dispatcher is still there.
void p2s_task_event_handler::note_failure(std::string reason) {
    failure_reason_ = std::move(reason);
    // If the run is already stopping or failing, a later write error replaces the reason but sends
    // no second report.
    if (!is_fetching()) return;
    write_final_statistics(info_.error, parameters_.mode, run_->gather().has_hub_info(), run_->origin(),
                           run_->dispatcher()->get_resources());
    if (parameters_.finished_flag == 0) run_->gather().report_failure(get_result_code());
}

void p2s_task_event_handler::on_correction_failed() {
    if (ctrl_state_ == STATE_RUNNING) fail();
}

// Stops fetching. message_writes_done then ends the run.
void p2s_task_event_handler::wind_down() {
    kill_timers();
    run_->drop_dispatcher();
    report_res_quality(info_, run_->store(), run_time());
    // This comes last, since the answer to it, on_writes_done, ends the run. Fetching must have
    // stopped by then.
    run_->files().request_completion();
}

void p2s_task_event_handler::on_writes_done() {
    if (ctrl_state_ == STATE_STOPPING) return exit(EXIT_STOPPED);
    // An answer that arrives after the run has ended, or while it is finishing, is ignored.
    if (ctrl_state_ != STATE_FAILING) return;
    // Only a failing run discards outdated files; a stopped one leaves them.
    if (run_->supervisor().is_content_outdated()) run_->files().delete_files();
    exit(EXIT_FAILED);
}

void p2s_task_event_handler::on_file_result(file_operation operation, task_error error) {
    if (exit_state_) return;
    if (error != no_task_error) {
        if (operation == file_operation::write_file) report_state(info_.channel, state::write_failed);
        // The code is stored before note_failure, whose report reads it through get_result_code().
        info_.error.error_code = error;
        note_failure("its files cannot be used");
        return exit(EXIT_FAILED);
    }
    vorhelm_assert(operation == file_operation::create_file);
    info_.state = result_state::data_flowing;
    // A request made while the creation was pending has been dropped.
    if (ctrl_state_ == STATE_STOPPING || ctrl_state_ == STATE_FAILING) run_->files().request_completion();
    owner_.on_file_created(file_.get_full_path(), file_.get_file_size());
}

void p2s_task_event_handler::on_file_complete() {
    if (ctrl_state_ != STATE_RUNNING) return;
    ctrl_state_ = STATE_FINISHING; // a stop comes too late now
    if (!verify_content_ids(info_, parameters_, run_->files())) {
        failure_reason_ = "its data file cannot be read";
        return exit(EXIT_FAILED);
    }
    if (parameters_.finished_flag == 0) {
        if (!run_->gather().has_hub_info()) info_.error.result_detail = origin_only_detail(parameters_.mode);
        run_->report_end(); // while the optional modules can still be asked
    }
    run_->drop_dispatcher();
    // On false the run stays in STATE_FINISHING, without a dispatcher or an exit, until
    // on_file_result brings the error and ends it.
    if (!run_->files().finish_files()) {
        parameters_.finished_flag = task_parameters::finished_by_engine;
        return;
    }
    source_modules::announce(info_, parameters_);
    run_->inputs().on_files_finished(file_);
    report_res_quality(info_, run_->store(), run_time());
    exit(EXIT_COMPLETED);
}

void p2s_task_event_handler::on_stream_redirect(const redirect_record& redirect) {
    // Read before exit, which sets STATE_IDLE.
    const bool was_running = ctrl_state_ == STATE_RUNNING;
    failure_reason_ = "it was redirected to a stream";
    exit(EXIT_FAILED);
    // Once a file exists or is being created, the task just fails and is not handed over.
    if (file_.is_created() || run_->files().is_creation_pending()) return;
    info_.url_text.set(redirect.url.to_string());
    if (!was_running || !is_supported_server_protocol(redirect.url.protocol())) return;
    parameters_.finished_flag = task_parameters::finished_by_engine;
    // exit has only posted the end, so the owner learns of the switch before it gets on_ended.
    owner_.on_switch_task({redirect.url.to_string(), parameters_.referrer.get().to_string(),
                           parameters_.task_text.get(), file_.get_folder(), file_.get_file_name(),
                           redirect.further_urls});
}

void p2s_task_event_handler::exit(exit_type type) {
    vorhelm_assert(!exit_state_);
    // The state is settled before the calls below, which can reach the owner. If the owner then
    // calls on_stop, nothing is left to stop, and restart only records a wish.
    exit_state_ = type;
    ctrl_state_ = STATE_IDLE;
    kill_timers();
    post_message(message_report_end, 0, 0);
    run_->drop_dispatcher();
    end_playing(type, parameters_, owner_);
    report_state(info_.channel, type == EXIT_COMPLETED ? state::completed
                                : type == EXIT_FAILED  ? state::failed
                                                       : state::stopped);
    if (type == EXIT_FAILED)
        platform::write_debug_text("the download of " + url_for_log(parameters_.url.get()) + " has failed (" +
                                   std::to_string(get_result_code()) + "): " + failure_reason_);
}

void p2s_task_event_handler::on_exited() {
    if (!exit_state_ || !is_end_owed_) return;
    run_->close();
    // The cast goes by number, so the values of exit_type must keep matching those of
    // result_state.
    info_.state = static_cast<result_state>(*exit_state_);
    // Cleared before is_active() is asked, so that the answer depends on the restart wish alone.
    is_end_owed_ = false;
    if (is_active())
        post_message(message_restart, 0, 0);
    else
        held_owner_ = nullptr; // on_message holds it too
    platform::set_event(info_.stop_event.get());
    // Nothing may follow this call but the return: the owner may ask for a restart in it, which
    // takes a new hold and posts message_restart.
    owner_.on_ended(*exit_state_);
}

exit_type p2s_task_event_handler::shut_down() {
    // Moved into a local so that it is released after the last use of a member, because that
    // release may destroy the engine.
    const com_ptr<IUnknown> released_last = std::move(held_owner_);
    // Worked out before the fields are overwritten. A run that failed but was not yet reported
    // gives EXIT_FAILED; one still running, or already reported, gives EXIT_STOPPED.
    const exit_type unreported = is_end_owed_ ? exit_state_.value_or(EXIT_STOPPED) : EXIT_STOPPED;
    close();
    kill_timers();
    ctrl_state_ = STATE_IDLE;
    exit_state_ = exit_state_.value_or(EXIT_STOPPED);
    is_end_owed_ = false;
    run_->close();
    restart_ = restart_wish::none;
    return unreported;
}

// Settings.

void p2s_task_event_handler::set_dispatch_mode(std::int32_t mode) {
    // Stored in any case, so that start() applies it if the run is not fetching yet.
    parameters_.requested_dispatch_mode = mode;
    if (is_fetching()) apply_requested_mode(*run_->dispatcher(), info_, parameters_, owner_);
}

void p2s_task_event_handler::set_limiter(std::uint32_t kind, ISpeedLimit* limit) {
    if (kind == ITask::upload_limit) {
        parameters_.upload_limit = limit;
    } else {
        // Every kind but upload_limit counts as the download limit. The adapter belongs to the
        // engine and not to the run, so it outlasts a restart.
        download_limiter_.emplace(limit);
        run_->sources().set_limiter(download_limiter_->get());
    }
}

void p2s_task_event_handler::set_module_enabled(std::uint32_t kind, bool enabled) {
    if (kind < ITask::peer_module || kind > ITask::emule_module) return;
    // The kinds are consecutive numbers: peer_module has index 0, and emule_module the last one.
    parameters_.is_module_enabled[kind - ITask::peer_module] = enabled;
    if (!enabled) run_->sources().modules().close(kind);
}

void p2s_task_event_handler::set_cid_search(const run_sources::known_file& file) {
    run_->supervisor().set_cid_search();
    run_->sources().set_cid_search(file);
}

speed_limit_adapter& p2s_task_event_handler::download_limiter() {
    return download_limiter_ ? *download_limiter_ : download_limiter_.emplace();
}

void p2s_task_event_handler::set_resource_flag(std::uint32_t which, std::int32_t value) {
    for (const com_ptr<server_resource>& resource : run_->store().resources())
        if (which == (resource->is_origin() ? 0 : 1)) resource->client_flag = value == 1;
}

} // namespace ferrant
