#include "download/tasks/engine/run_sources.h"

#include "download/pipes/user_agents.h"
#include "download/tasks/engine/engine_states.h"
#include "download/tasks/engine/task_ids.h"
#include "download/tasks/search/search_log.h"
#include "platform/debug_text.h"
#include "plugin_support/base/exceptions.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/url/url_for_log.h"

namespace ferrant {

using plugin_support::module_setting;
using plugin_support::url_for_log;
using plugin_support::url_record;

// The search.

void run_sources::start_search(IDispatcherBridge& dispatcher) {
    if (run_.parameters.has_single_source() || !module_setting.get_bool("p2sp_task", "enable_searcher", true))
        return run_.files.set_hub_done(); // or small files would wait for its answer

    dispatcher_ = &dispatcher;
    search_terms terms{.url = run_.parameters.url.get().to_string(),
                       .referrer = run_.parameters.referrer.get().to_string(),
                       .uses_main_hub = run_.parameters.uses_main_hub,
                       .connection_share = run_.parameters.connection_budget / 2};
    if (client_file_) {
        terms.kind = query_kind::by_cid;
        terms.cid = client_file_->cid;
        terms.size = client_file_->size;
    }
    searcher_.reset(new p2s_res_searcher(std::move(terms), *this, this));
    report_search_start(run_.info.channel, client_file_ ? "content id" : "URL");
    searcher_->start();
}

void run_sources::end_search() {
    searcher_.reset();
    dispatcher_ = nullptr;
}

void run_sources::close() {
    end_search();
    modules_.close_all();
    close_sub_task();
}

void run_sources::on_content_reset() {
    if (!run_.gather.has_hub_info()) return;
    run_.gather.reset_hub_info();
    modules_.close_all();
    close_sub_task();
    run_.store.drop_foreign_resources();
    if (searcher_) searcher_->restart();
}

void run_sources::on_origin_answered() {
    if (searcher_) searcher_->on_origin_ready();
}

void run_sources::on_origin_failed() {
    if (searcher_) searcher_->on_origin_answered();
}

void run_sources::on_origin_redirected(const url_record& url) {
    if (searcher_) searcher_->add_redirect_url(url.to_string());
}

// What the search asks about the file.

std::uint32_t run_sources::download_speed() const {
    std::int32_t speed = 0;
    return dispatcher_ && succeeded(dispatcher_->GetDownloadSpeed(&speed)) ? static_cast<std::uint32_t>(speed)
                                                                           : 0;
}

bool run_sources::has_stored_samples() const {
    return file_.is_created() && cid_ranges_covered(size(), run_.files.record().ranges.downloaded);
}

std::optional<content_id> run_sources::compute_cid() const {
    try {
        return calc_cid_of_path(run_.files.record().data_path, size());
    } catch (const plugin_support::file_exception& failure) {
        platform::write_debug_text("cannot read the CID of " + run_.files.record().data_path + ": " +
                                   failure.what());
        return std::nullopt;
    }
}

// The hub's answers.

void run_sources::on_hub_result(hub_info& answer) {
    describe_answer(run_.info.channel, answer);
    apply_to_origin(answer);
    if (!answer.knows_file()) {
        report_state(run_.info.channel, state::no_mirror_found);
        searcher_->on_query_result(false);
    } else if (answer.gcid_level == gcid_confirmed || is_same_file(answer)) {
        accept(answer);
    } else {
        reject(answer);
    }
    stop_waiting_if_done();
    owner_.on_hub_answer(answer);
}

void run_sources::on_hub_failure(const hub_failure& failure) {
    report_hub_failure(run_.info.channel, failure);
    searcher_->on_query_error(failure);
    stop_waiting_if_done();
    owner_.on_hub_failed();
}

// Has the origin believed once no answer is to come. Its pipe must not go on before that: if it delivered a
// whole file meanwhile, no write would be left to create it.
void run_sources::stop_waiting_if_done() {
    if (is_searching()) return;
    run_.files.set_hub_done();
    run_.supervisor.resume_held_pipe();
}

void run_sources::apply_to_origin(const hub_info& answer) {
    run_.info.hub_flag.set(answer.task_flag);
    run_.info.hub_file_extension = answer.file_extension;
    run_.info.cdn_threshold = answer.peers.cdn_threshold;
    if (dispatcher_) dispatcher_->SetTaskLinkRank(answer.link_rank);

    server_resource& origin = *run_.store.origin_resource();
    origin.SetFirstHubFlag(answer.origin_level);
    origin.SetSecondHubFlag(answer.origin_use_priority);
    origin.hub_values = answer.origin_values;
    if (answer.user_agent_index != -1)
        origin.options.user_agent = get_listed_user_agent(answer.user_agent_index);
}

bool run_sources::is_same_file(const hub_info& answer) const {
    const task_information& info = run_.info;
    if (file_.is_size_known() && file_.get_file_size() != answer.file_size) return false;
    if (is_mms(run_.parameters.url.get())) return true;
    return !(info.is_tcid_ok && info.cid != *answer.cid) &&
           !(info.is_gcid_ok && answer.gcid && info.gcid != *answer.gcid);
}

void run_sources::accept(const hub_info& answer) {
    const bool has_other_file = file_.is_size_known() && file_.get_file_size() != answer.file_size;
    if (has_other_file) run_.store.withdraw(*run_.store.origin_resource());
    run_.supervisor.take_hub_size(answer.file_size);
    if (dispatcher_) dispatcher_->SetDispatchParam(calc_block_size(answer.file_size));

    run_.files.set_block_size(answer.file_size);
    run_.files.apply_hub_bcids(answer.gcid_level, answer.bcids, answer.block_size);
    run_.info.cid = *answer.cid;
    run_.info.is_tcid_ok = true;
    if (answer.gcid) run_.info.gcid = *answer.gcid;
    run_.info.is_gcid_ok |= answer.gcid.has_value();
    run_.gather.set_hub_info(answer, {.is_client_cid = client_file_.has_value(),
                                      .is_cid_query = searcher_->is_by_cid(),
                                      .url = searcher_->query_url_text()});
    run_.gather.set_hub_file_record(answer);

    create_sub_task();
    const std::size_t added = run_.store.add_and_dispatch(answer.resources);
    if (added != 0)
        report_state(run_.info.channel, state::mirrors_found, added);
    else
        report_state(run_.info.channel, state::no_mirror_found);
    run_.info.add_connections(static_cast<std::uint32_t>(std::max(answer.peers.first, 0)),
                              run_.parameters.connection_budget);
    modules_.bring_in(answer, {.dispatcher = dispatcher_.get(),
                               .output = &run_.output,
                               .download_limit = limit_.get(),
                               .task = owner_.peer_query_parameters().get()});
    searcher_->on_query_result(true);
}

void run_sources::reject(const hub_info& answer) {
    report_state(run_.info.channel, state::hub_knows_other_file);
    if (!run_.gather.has_hub_info()) run_.gather.set_hub_file_record(answer);
    end_search();
}

// The mirrors.

void run_sources::use_known_mirror() {
    url_record url, referrer;
    const cfgdata_info& record = run_.files.record();
    if (!parse_url(record.other_url, url) || url.is_empty()) return;
    parse_url(record.other_referrer, referrer);
    report_state(run_.info.channel, state::single_source, url_for_log(url));
    // A client may continue the task from the mirror's own URL.
    if (!run_.store.add(platform::make_object<server_resource>(url, referrer, false))) return;
    run_.store.origin_resource()->set_dispatch_state(p2sp_resource::FAILED);
    create_sub_task();
}

void run_sources::set_limiter(const com_ptr<ISpeedLimit>& limit) {
    limit_ = limit;
    if (sub_task_) sub_task_->SetSpeedLimit(ITask::download_limit, limit_.get());
}

void run_sources::create_sub_task() {
    if (sub_task_) return;
    sub_task_ = com_ptr<CP2sSubTask>::attach(new CP2sSubTask({.size = size(),
                                                              .channel = run_.info.channel,
                                                              .output = run_.output,
                                                              .pipes = run_.pipes,
                                                              .store = run_.store,
                                                              .task = run_.task}));
    sub_task_->SetSpeedLimit(ITask::download_limit, limit_.get());
    sub_task_->Start();
    owner_.on_sub_task_created(*sub_task_);
}

void run_sources::close_sub_task() {
    const com_ptr<CP2sSubTask> closed = std::exchange(sub_task_, nullptr);
    if (!closed) return;
    closed->Stop();
    closed->detach();
    owner_.on_sub_task_closed(*closed);
}

} // namespace ferrant
