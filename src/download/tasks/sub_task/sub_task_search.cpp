/*
 * Turns the client's facts into hub queries, and the answers into mirrors, content ids and peer
 * values. The main and the auxiliary query keep their answers apart, but both pass through use,
 * which waits for the range's size, drops an answer about another file, and otherwise adds the
 * servers and tells the owner. The result callbacks hold the sub-task, store the answer, raise the
 * event and only then use it, because a sink may set the size or end the run in between.
 */
#include "download/tasks/sub_task/sub_task_search.h"

#include "download/tasks/engine/engine_states.h"
#include "download/tasks/search/search_log.h"
#include "plugin_support/host_access/setting.h"

namespace ferrant {
namespace {

query_kind query_kind_of(std::int32_t mode) {
    return mode == 1   ? query_kind::sub_task_mode_1
           : mode == 2 ? query_kind::sub_task_mode_2
                       : query_kind::sub_task;
}

search_terms terms_of(const sub_task_parameters& parameters) {
    search_terms terms{.uses_main_hub = !parameters.uses_issue_hub};
    // A named CID takes precedence over the URL, which is then not sent. The GCID goes along as
    // text, and a size of 0 means it is still unknown.
    if (parameters.cid) {
        terms.kind = query_kind_of(parameters.mode);
        terms.cid = *parameters.cid;
        terms.size = parameters.size;
        terms.extra_text = view_of(parameters.gcid).view();
    } else {
        terms.url = parameters.url.to_string();
        terms.referrer = parameters.referrer.to_string();
    }
    return terms;
}

// The channel is that of the caller's task, whose client reads these lines only if the settings ask for them.
template <class... Values>
void report(const task_event_channel& channel, engine_state line, const Values&... values) {
    if (plugin_support::show_peer_id) report_state(channel, line, values...);
}

hub_file file_of(hub_info& answer) {
    // The servers are moved out of the answer, so callers count them beforehand.
    return {.size = answer.file_size,
            .cid = answer.cid,
            .gcid = answer.gcid,
            .gcid_level = answer.gcid_level,
            .peers = answer.peers,
            .servers = std::move(answer.resources),
            .is_new = true};
}

} // namespace

void sub_task_search::start() {
    // The ids fall back to the client's, so those learned from an earlier answer do not outlive a
    // restart.
    known_ = {};
    cid_ = parameters_.cid;
    gcid_ = parameters_.gcid;
    if (!parameters_.cid && !parameters_.has_origin()) return;
    searcher_.reset(new p2s_res_searcher(terms_of(parameters_), *this, nullptr));
    report(parameters_.channel, state::search_started);
    // An inactive sub-task gets its searcher but sends no query yet.
    if (parameters_.is_active) searcher_->start();
}

void sub_task_search::close() {
    // cid_ and gcid_ survive the close; the next start resets them.
    searcher_ = nullptr;
    auxiliary_searcher_ = nullptr;
    known_ = auxiliary_ = {};
}

void sub_task_search::on_size_changed() {
    // Answers that came before the size was known are judged now. Those already used are no longer
    // new and are passed over.
    use(known_);
    use_auxiliary();
}

bool sub_task_search::query_auxiliary(cmd_query_auxiliary facts) {
    // The main searcher is stopped but kept, and its stored answer stays usable.
    if (searcher_) searcher_->stop();
    if (!auxiliary_searcher_)
        auxiliary_searcher_.reset(new auxiliary_res_searcher(parameters_.endpoint(), *this));
    return auxiliary_searcher_->query(std::move(facts));
}

bool sub_task_search::is_searching() const {
    // An answer still waiting for the size counts as searching, since its servers may yet be
    // added.
    return (searcher_ && searcher_->is_searching()) || known_.is_new || auxiliary_.is_new;
}

void sub_task_search::on_hub_result(hub_info& answer) {
    const com_ptr<IUnknown> alive = events_.hold();
    describe_answer(parameters_.channel, answer);
    // Once set, this stays set. Answers to a search by CID do not count, as they say nothing about
    // the URL.
    has_vouched_ |= !answer.bcids.empty() && !parameters_.cid;
    const std::size_t server_count = answer.resources.size();
    // An answer that does not know the file leaves an earlier one in place, whereas a failure
    // clears it.
    if (answer.knows_file())
        known_ = file_of(answer);
    else
        report(parameters_.channel, state::no_mirror_found);
    // Tell the searcher before the event, because a sink that ends the run destroys it.
    searcher_->on_query_result(answer.knows_file() && fits(known_));
    raise_result(answer, server_count);
    // If the sink closed the run or set the size, known_ is no longer new and this does nothing.
    use(known_);
}

void sub_task_search::on_hub_failure(const hub_failure& failure) {
    const com_ptr<IUnknown> alive = events_.hold();
    if (plugin_support::show_peer_id) report_hub_failure(parameters_.channel, failure);
    searcher_->on_query_error(failure);
    known_ = {};
    raise_failure(failure);
}

void sub_task_search::on_auxiliary_result(hub_info& answer) {
    const com_ptr<IUnknown> alive = events_.hold();
    describe_answer(parameters_.channel, answer);
    const std::size_t server_count = answer.resources.size();
    // The earlier auxiliary answer goes in any case, even if the new one does not know the file.
    auxiliary_ = {};
    if (answer.knows_file()) {
        auxiliary_ = file_of(answer);
    } else {
        report(parameters_.channel, state::no_mirror_found);
        auxiliary_searcher_->on_rejected(answer.gcid);
    }
    raise_result(answer, server_count);
    use_auxiliary();
}

void sub_task_search::on_auxiliary_failure(const hub_failure& failure) {
    const com_ptr<IUnknown> alive = events_.hold();
    auxiliary_ = {};
    raise_failure(failure);
}

void sub_task_search::raise_result(const hub_info& answer, std::size_t server_count) {
    // The count is passed separately because the answer's own list may have been moved out. The
    // event is raised even for an answer that is later refused.
    events_.raise(&IP2spSubTaskEvents::OnQueryResult, static_cast<std::uint32_t>(server_count),
                  answer.file_size, view_of(answer.cid), view_of(answer.gcid), view_of(answer.bcids),
                  static_cast<std::uint32_t>(answer.bcids.size()), answer.block_size);
}

void sub_task_search::raise_failure(const hub_failure& failure) {
    events_.raise(&IP2spSubTaskEvents::OnQueryFailed, failure.has_answer ? failure.kind : 0);
}

bool sub_task_search::fits(const hub_file& file) const {
    // An unknown size rules nothing out; with 1000 set, an answer of 1200 fails. If the client
    // named a CID it must match, and the GCID must match only if it was named too.
    if (parameters_.size != 0 && file.size != parameters_.size) return false;
    return !parameters_.cid ||
           (file.cid == parameters_.cid && (!parameters_.gcid || file.gcid == parameters_.gcid));
}

// Takes up a new answer as soon as it can be judged. Returns false if it is about another file.
bool sub_task_search::use(hub_file& file) {
    // True here means there is nothing to reject, not that the answer has counted.
    if (!file.is_new || parameters_.size == 0) return true;
    // Cleared before anyone is called, so that a nested call cannot use the same answer twice.
    file.is_new = false;
    // A refused answer loses its servers but keeps its size. If 1200 was refused against 1000,
    // set_file_size can still accept 1200 for a sub-task with an origin.
    const auto servers = std::exchange(file.servers, {});
    if (!fits(file)) {
        report(parameters_.channel, state::hub_knows_other_file);
        return false;
    }
    cid_ = file.cid;
    gcid_ = file.gcid;
    peer_values_ = file.peers;
    if (const std::size_t added = servers_.add(servers))
        report(parameters_.channel, state::mirrors_found, added);
    else
        report(parameters_.channel, state::no_mirror_found);
    // This comes last because the owner builds the peer part from the ids, peer values and server
    // count set above.
    owner_.on_file_known();
    return true;
}

void sub_task_search::use_auxiliary() {
    // Copied first, so that the rejection can name the GCID whatever happens to auxiliary_
    // meanwhile.
    const std::optional<content_id> gcid = auxiliary_.gcid;
    if (!use(auxiliary_) && auxiliary_searcher_) auxiliary_searcher_->on_rejected(gcid);
}

} // namespace ferrant
