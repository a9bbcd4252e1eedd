/*
 * Drives one run by passing on what its parts learn from each other. The search yields content ids
 * and mirrors, the servers yield a count and perhaps a new size, and the peers need a size and a
 * GCID before they can begin. Those facts come in no fixed order, so start_peers is called again
 * at several points and has no effect until enough is known. The status figures add up servers and
 * peers.
 */
#include "download/tasks/sub_task/p2sp_sub_task_imp.h"

#include "download/tasks/engine/task_figures.h"

namespace ferrant {

void p2sp_sub_task_imp::start() {
    is_running_ = true;
    // Limits are made once and stay in the shared parameters, so a later run uses the same ones.
    // They must exist before start_peers, which hands them to the peer part.
    if (!parameters_->upload_limit) parameters_->upload_limit = create_speed_limit(ITask::upload_limit);
    if (!parameters_->download_limit) parameters_->download_limit = create_speed_limit(ITask::download_limit);
    search_.start();
    servers_.start();
    start_peers();
}

void p2sp_sub_task_imp::stop() {
    // The flag falls before anything is closed. A sink that hears of the removed peer part and
    // calls stop again returns here, and start_peers can no longer make a new part.
    if (!std::exchange(is_running_, false)) return;
    search_.close();
    peers_.close();
    servers_.close();
}

bool p2sp_sub_task_imp::set_file_size(std::uint64_t size) {
    // With 1000 already set, 1200 is taken only if the sub-task has an origin and 1200 is the size
    // waiting at the servers or one that a hub answer gave. Otherwise the old size stays.
    const bool is_offered =
        parameters_->has_origin() &&
        (size == servers_.waiting_size() || size == search_.known().size || size == search_.auxiliary().size);
    if (parameters_->size != 0 && !is_offered) return false;
    parameters_->size = size;
    // The size must be stored by now, since the search judges waiting answers against it.
    servers_.on_size_changed();
    search_.on_size_changed();
    start_peers();
    return true;
}

void p2sp_sub_task_imp::on_cid_changed() {
    // Compare before the search restarts, because its start overwrites the id of the earlier
    // range. Without an earlier id there is nothing to contradict, and mirrors and peers stay.
    if (search_.cid() && search_.cid() != parameters_->cid) {
        peers_.close();
        servers_.drop_mirrors();
    }
    if (is_running_) search_.start();
}

void p2sp_sub_task_imp::start_peers() {
    if (is_running_)
        peers_.start({.cid = search_.cid(),
                      .gcid = search_.gcid(),
                      .server_count = servers_.info().size(),
                      .values = search_.peer_values()});
}

bool p2sp_sub_task_imp::is_exhausted() const {
    if (!is_running_) return true;
    if (search_.is_searching() || !servers_.is_exhausted()) return false;
    const auxiliary_res_searcher* const auxiliary = search_.auxiliary_searcher();
    // No peer part counts as exhausted. An existing one must say so with S_OK, and an auxiliary
    // query, if one was made, must have its answer.
    return !peers_.part() ||
           (peers_.part()->IsExhausted() == S_OK && (!auxiliary || auxiliary->is_answered()));
}

sub_task_status p2sp_sub_task_imp::get_status() const {
    const resource_info_ex& info = servers_.info();
    resource_info_ex::totals totals = info.get_totals();
    totals += peers_.totals();
    // With 3 servers and 5 peer sources, source_count is 8 and server_count 3. Without an origin
    // has_gcid is true even before a GCID is known.
    return {.state = !is_running_                  ? sub_task_status::at_rest
                     : servers_.has_data_started() ? sub_task_status::data_flowing
                                                   : sub_task_status::started,
            .reserved2 = 1,
            .downloading_count = info.count_downloading() + peers_.count_downloading(),
            .source_count = info.size() + peers_.source_count(),
            .server_count = info.size(),
            .size = parameters_->size,
            .received_bytes = totals.received_bytes,
            .has_gcid = !parameters_->has_origin() || search_.gcid(),
            .second_bytes = totals.second_bytes};
}

source_statistics p2sp_sub_task_imp::get_source_statistics() const {
    source_statistics peers{};
    // A run at rest reports zeros for the servers too, although their store still has figures.
    if (!is_running_) return peers;
    if (IPeerSubTask* const part = peers_.part()) part->GetSourceStatistics(&peers);
    return ferrant::get_source_statistics(servers_.store(), peers);
}

} // namespace ferrant
