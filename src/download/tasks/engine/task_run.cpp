/*
 * Carries out one run of a task: it holds the dispatcher, files, pipes and sources, and passes
 * events between them. create_dispatcher must succeed before start_fetching, which sets the
 * dispatcher up and begins the search. Much of the later work arrives as messages; on_message
 * offers each to the file handler, then to the pipe handler, and at last frees the record that it
 * carried. News of pipes and sub-tasks goes on to the owner. Closing takes the dispatcher away
 * first and the files after it.
 */
#include "download/tasks/engine/task_run.h"

#include "download/tasks/engine/engine_states.h"
#include "download/tasks/engine/task_figures.h"
#include "download/tasks/sub_task/pipe_answers.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/url/url_for_log.h"

namespace ferrant {
namespace {

template <class T, class... Arguments>
com_ptr<T> make_counted(Arguments&&... arguments) {
    return com_ptr<T>::attach(new T(std::forward<Arguments>(arguments)...));
}

// The type is not checked: a caller must name the one that the sender of the message put in.
template <class T>
T& object_as(std::intptr_t object) {
    return *reinterpret_cast<T*>(object);
}

} // namespace

task_run::task_run(listener& engine, engine_owner& owner, task_information& info, task_parameters& parameters)
    : engine_(engine), owner_(&owner), info_(info), parameters_(parameters),
      store_({info.resources, parameters.resources, pipes_, this},
             platform::make_object<server_resource>(parameters.url.get(), parameters.referrer.get(), true)),
      files_(make_counted<data_file_manager>(info, parameters, static_cast<asyn_message_handler&>(*this),
                                             store_)),
      output_(make_counted<task_output>(*files_)),
      view_(make_counted<dispatcher_view>(
          dispatcher_view::task_parts{info, priority_, *files_, corrections_.manager(), store_, sources_})) {}

task_run::~task_run() {
    // With the owner cleared first, pipes and sub-tasks that end during close are no longer
    // reported to it. The output is detached because its other holders may keep it after the files
    // are gone.
    owner_ = nullptr;
    close();
    output_->detach();
}

bool task_run::create_dispatcher() {
    dispatcher_ = create_dispatcher_bridge(*view_, *view_, *view_, *view_);
    // The manager gets the address of the bridge inside dispatcher_, so drop_dispatcher has to
    // take it back.
    if (dispatcher_) corrections_.manager().set_dispatcher(&*dispatcher_);
    return dispatcher_.has_value();
}

void task_run::start_fetching() {
    debug_assert(dispatcher_);
    // A continued task can set its block size here. For a fresh one that waits until
    // on_size_accepted.
    if (parameters_.is_continued_task)
        (*dispatcher_)->SetDispatchParam(calc_block_size(file_.get_file_size()));
    else
        (*dispatcher_)->SetOptionFlag(parameters_.is_prev_download);
    if (parameters_.mode == resource_mode::origin_only)
        report_state(info_.channel, state::single_source, url_for_log(origin().url()));
    const retry_limits retries = parameters_.resources.get_retries(resource_setting::dispatcher_class);
    (*dispatcher_)->SetOriginRetry(retries.count, retries.wait_seconds);
    origin().options.user_agent = parameters_.user_agent;
    apply_mode_value();
    sources_.set_limiter(engine_.download_limiter().get());
    if (parameters_.mode == resource_mode::single_mirror) sources_.use_known_mirror();
    store_.set_dispatcher(dispatcher_->get());
    sources_.start_search(*dispatcher_->get());
}

// Widens a run that is already fetching to the complete file. In origin-only mode it first closes
// the other sources and forgets the hub's answer, so that nothing but the origin carries on.
void task_run::fetch_whole_file() {
    if (parameters_.mode == resource_mode::origin_only) {
        if (sources_.searcher()) corrections_.manager().switch_origin(origin());
        sources_.close();
        gather_.reset_hub_info();
        // The origin is revived only if there was no held pipe to resume.
        if (!supervisor_.resume_held_pipe()) supervisor_.revive_origin(origin());
    }
    apply_mode_value();
    files_->prepare_after_mode_change();
    (*dispatcher_)->SetOptionFlag(false);
    pipes_.redispatch(origin());
    dispatcher_->dispatch_ranges({}); // the pipes that have the first part may be idle
}

void task_run::apply_mode_value() {
    origin().set_mode_value(parameters_.mode_value);
    origin().mark_dispatched();
    (*dispatcher_)->SetOriginThreadCount(parameters_.mode_value);
}

// There are three cases: with the samples on disk the CID is computed at once; with just the size
// known, the sample ranges are fetched first; with no size, nothing happens, as the ranges depend
// on it.
void task_run::request_cid() {
    if (file_.holds_cid_samples())
        files_->compute_local_cid();
    else if (file_.is_size_known())
        priority_.add(get_cid_ranges(file_.get_file_size()).ranges());
}

// Tells whether the run must give up. That is so when every way to get bytes has ended, or when
// the hub's data is known and the corrections cannot go on, even if pipes are still open. A
// complete file never counts as out of sources.
bool task_run::no_source_left() {
    if (file_.is_complete()) return false;
    if (pipes_.size() == 0 && store_.all_failed() && !sources_.is_searching() &&
        !sources_.modules().is_active())
        return true;
    corrections_.check_origin_test();
    if (!gather_.has_hub_info() || corrections_.manager().can_continue()) return false;
    // write_final_statistics leaves a detail that is already set, so this reason is not replaced
    // by a general one.
    info_.error.result_detail = detail_cannot_correct;
    return true;
}

void task_run::drop_dispatcher() {
    view_->detach();
    // Emptying dispatcher_ first lets handlers that test it see that there is none while the rest
    // is taken down. The local keeps the bridge alive until its resources have been removed, and a
    // second call returns at the next line.
    const std::optional<dispatcher_bridge> dropped = std::exchange(dispatcher_, std::nullopt);
    if (!dropped) return;
    sources_.end_search();
    corrections_.manager().set_dispatcher(nullptr);
    dropped->remove_all_resources();
    store_.set_dispatcher(nullptr);
    sources_.close();
    debug_assert(pipes_.size() == 0);
}

void task_run::close() {
    // Closing from within a message handler would take the files and the dispatcher away from the
    // code still using them. A second close is expected, since the destructor calls it too.
    debug_assert(!is_handling_message_);
    drop_dispatcher();
    inputs_.release();
    files_->close_files();
    asyn_message_handler::close();
}

void task_run::on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    // The old value is put back at the end, not false: when a message is sent inside another, the
    // inner one saves true and restores true, so the outer one still counts as being handled.
    const bool is_nested = std::exchange(is_handling_message_, true); // some are sent, not posted
    on_file_message(type, object, argument);
    on_pipe_message(type, object, argument);
    // A handled message ends the same way as a canceled one, which frees its record in one place.
    // Handlers must therefore not delete the record or keep a reference to it.
    on_message_canceled(type, object, argument);
    is_handling_message_ = is_nested;
}

void task_run::on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t) {
    if (type == message_blocks_checked) delete &object_as<block_check_record>(object);
    free_pipe_message(type, object);
}

void task_run::on_file_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    switch (type) {
    case message_first_write: return owner_->on_file_size(file_.get_file_size());
    case message_file_result:
        return engine_.on_file_result(static_cast<file_operation>(object), static_cast<task_error>(argument));
    case message_blocks_checked:
        // The corrections need a dispatcher, but the peers' input learns of the verified ranges
        // with or without one.
        if (dispatcher_) corrections_.on_blocks_checked(object_as<block_check_record>(object));
        return inputs_.on_blocks_checked();
    case message_origin_status: return corrections_.on_origin_status(static_cast<std::int32_t>(object));
    case message_discard_queued: return corrections_.discard_queued();
    case message_writes_done: return engine_.on_writes_done();
    case message_complete:
        // If an earlier message has taken bytes back, this one comes again.
        if (files_->is_complete()) engine_.on_file_complete();
        return;
    }
}

// A type without a case here goes on to supply_pipe. That includes the file messages, since
// on_message calls both handlers.
void task_run::on_pipe_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    switch (type) {
    case message_pipe_size: {
        const auto& [pipe, size] = object_as<pipe_size_record>(object);
        return supervisor_.on_pipe_size(*pipe, size);
    }
    case message_end_of_stream:
        // The size is tested before the supervisor handles the end of the stream, which may settle
        // it. Once true, the flag stays true for later ends.
        has_learnt_size_from_end_ |= !file_.is_size_known();
        return supervisor_.on_end_of_stream(object_as<server_pipe>(object));
    case message_redirect: return supervisor_.on_redirect(object_as<redirect_record>(object));
    case message_pipe_closed: return supervisor_.on_pipe_closed(object_as<server_pipe>(object));
    case message_resource_failed: return on_resource_failed();
    case message_bytes_received:
        return on_bytes_received(object_as<server_pipe>(object), static_cast<std::uint64_t>(argument));
    }
    supply_pipe(type, object,
                {.channel = info_.channel, .limiter = &engine_.download_limiter(), .output = output()});
}

void task_run::on_pipe_created(IDataPipe* pipe) {
    if (owner_) owner_->on_pipe_created(*pipe);
}

void task_run::on_pipe_closed(IDataPipe* pipe) {
    // The owner is null once the destructor has begun.
    if (owner_) owner_->on_pipe_closed(*pipe);
}

void task_run::on_size_accepted() {
    (*dispatcher_)->SetDispatchParam(calc_block_size(file_.get_file_size()));
    dispatcher_->dispatch_ranges({}); // to a client's servers too, which were asked for the whole file
}

// Only the origin reports here.
void task_run::on_resource_failed() {
    // The message may be handled after drop_dispatcher, when search and corrections have been
    // ended.
    if (!dispatcher_) return;
    sources_.on_origin_failed();
    corrections_.on_origin_failed();
}

void task_run::on_bytes_received(server_pipe& pipe, std::uint64_t count) {
    files_->record().statistic.add_named(pipe.resource().text(), count);
    // The discard is posted, not done here, so that handling of these bytes finishes first.
    if (corrections_.is_queued(pipe.resource())) post_message(message_discard_queued, 0, 0);
}

void task_run::offer_resources(const std::vector<com_ptr<IResource>>& resources) {
    for (const com_ptr<IResource>& resource : resources) {
        std::int32_t kind = kind_http;
        resource->GetKind(&kind);
        // Servers are withdrawn by object. Peer sources are instead named to their module by kind
        // and URL.
        if (kind < first_peer_kind) {
            store_.withdraw(*resource); // it may belong to a client's sub-task
            continue;
        }
        std::string text;
        plugin_support::CStringSetter setter(&text);
        resource->GetUrl(&setter);
        sources_.modules().remove_source(kind, plugin_support::STRING_EX(text));
    }
}

source_statistics task_run::get_source_statistics() const {
    return ferrant::get_source_statistics(store_, sources_.modules().peer_statistics());
}

p2sp_task_info::peer_counts task_run::get_peer_counts() const {
    IPeerSubTask* const peers = sources_.modules().part(ITask::peer_module);
    // peer_statistics still returns the last figures after the part was closed, so this test is
    // what makes the counts empty then.
    if (!peers) return {};
    const source_statistics statistics = sources_.modules().peer_statistics();
    peer_counts counts{.flag = statistics.peer_module[std::size(statistics.peer_module) - 1] != 0};
    peers->GetResourceCount(&counts.count);
    return counts;
}

std::uint32_t task_run::get_query_flags() const {
    const source_modules& modules = sources_.modules();
    std::uint32_t flags = 0;
    if (modules.has_hub_result()) flags |= hub_query_answered;
    if (modules.has_tracker_result()) flags |= tracker_query_answered;
    return flags;
}

com_ptr<IP2pQueryResParam> task_run::peer_query_parameters() {
    return owner_->hold().as<IP2pQueryResParam>();
}

// Called when one server is to go on alone. If that is the origin, it is dispatched again, now
// without search or peers beside it.
void task_run::on_single_source(const server_resource& left) {
    sources_.end_search();
    sources_.modules().close_all();
    if (left.is_origin()) pipes_.redispatch(origin());
}

void task_run::on_sub_task_created(ISubTask& sub_task) {
    if (owner_) owner_->on_sub_task_created(sub_task);
}

void task_run::on_sub_task_closed(ISubTask& sub_task) {
    if (owner_) owner_->on_sub_task_closed(sub_task);
}

void task_run::on_hub_answer(const hub_info& answer) {
    owner_->on_hub_answer(answer);
}

void task_run::on_hub_failed() {
    owner_->on_hub_failed();
}

void task_run::on_content_reset() {
    // Old corrections and priorities go before the sources are told; cleared afterwards, they
    // would take the newly requested ranges with them. The owner hears last, when the inputs
    // already follow the new files.
    corrections_.manager().clear_entries();
    priority_.clear();
    sources_.on_content_reset(); // may ask for new ranges at once
    inputs_.on_files_reset();
    owner_->on_content_reset();
}

} // namespace ferrant
