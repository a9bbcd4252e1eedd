/*
 * Makes the peer part through the peer module, wires it to the query result, the sinks and the
 * limits, and then starts it. part_ is the shared state: while it is null, adding peers has no
 * effect and the figures are zero. Sinks are called in the middle of both start and close and may
 * re-enter, so part_ is set or emptied before an event is raised and looked at again afterwards.
 */
#include "download/tasks/sub_task/sub_task_peers.h"

#include "plugin_support/com/plugin_object.h"

namespace ferrant {
namespace {

// Written over both of a part's values while it may not fetch.
constexpr std::int32_t held_back = -1;

} // namespace

void sub_task_peers::start(const known_range& range) {
    // Repeated calls are harmless, since an existing part ends them here. A missing CID does not
    // stop the part from being made, but a missing GCID does.
    if (part_ || !parameters_.has_peers_enabled || !range.gcid || parameters_.size == 0) return;
    const auto module = plugin_support::query_service<IPeerModule>();
    if (!module) return;
    const retry_limits retries = parameters_.resources.get_retries(resource_setting::peer_class);
    const peer_download download{.cid = view_of(range.cid),
                                 .gcid = view_of(range.gcid),
                                 .size = parameters_.size,
                                 .start = parameters_.start,
                                 .channel = parameters_.channel.get(),
                                 .dispatcher = parameters_.dispatcher.get(),
                                 .output = parameters_.output.get(),
                                 .input_or_context = parameters_.peer_context.get(),
                                 .peer_value = 0,
                                 .flag = parameters_.peer_flag,
                                 .mode = parameters_.mode,
                                 .uses_issue_hub = parameters_.uses_issue_hub,
                                 .retry_count = retries.count,
                                 .retry_wait = retries.wait_seconds,
                                 .step_count = retries.step_count};
    // Success is judged by whether a part came out, not by the returned code.
    module->CreateForSubTask(&download, part_.out());
    // This second reference keeps the part alive if a sink's call to close empties part_.
    const com_ptr<IPeerSubTask> part = part_; // a sink may end the run
    if (!part) return;
    // Hold the part back before it starts, so that an inactive sub-task does not begin to fetch.
    // This also saves the values the part was made with.
    if (!parameters_.is_active) set_active(false);
    part->SetQueryResult(&sub_task_, range.server_count, &range.values);
    events_.raise(&IP2spSubTaskEvents::OnSubTaskAdded, static_cast<ISubTask*>(part.get()));
    // If the sink has closed the run, the part has already been stopped and must not be started
    // again.
    if (!part_) return;
    part->SetSpeedLimit(ITask::upload_limit, parameters_.upload_limit.get());
    part->SetSpeedLimit(ITask::download_limit, parameters_.download_limit.get());
    part->Start();
}

void sub_task_peers::close() {
    // Emptying part_ first makes a nested close return at once, so the part is stopped and
    // reported as removed a single time.
    const com_ptr<IPeerSubTask> closed = std::exchange(part_, nullptr);
    if (!closed) return;
    closed->Stop();
    events_.raise(&IP2spSubTaskEvents::OnSubTaskRemoved, static_cast<ISubTask*>(closed.get()));
}

void sub_task_peers::set_active(bool active) {
    if (!part_) return;
    // Read the values before overwriting them; otherwise -1 would be all that is left to restore.
    if (!active) {
        part_->GetFirstValue(&active_values_[0]);
        part_->GetSecondValue(&active_values_[1]);
    }
    part_->SetFirstValue(active ? active_values_[0] : held_back);
    part_->SetSecondValue(active ? active_values_[1] : held_back);
}

void sub_task_peers::add(const peer_record& peer) const {
    if (part_) part_->AddPeer(peer.data());
}

void sub_task_peers::add(const extended_peer_record& peer) const {
    // The longer record needs the extended interface. A part that lacks it gets nothing, and the
    // caller is not told.
    if (const auto extended = part_.as<IPeerSubTaskEx>()) extended->AddPeerEx(peer.data());
}

std::uint32_t sub_task_peers::source_count() const {
    std::uint32_t count = 0;
    if (part_) part_->GetResourceCount(&count);
    return count;
}

std::uint32_t sub_task_peers::count_downloading() const {
    std::uint32_t downloading = 0;
    // Without a part the count is 0, so the body may use part_ unchecked.
    for (std::uint32_t index = 0, count = source_count(); index < count; ++index) {
        // A fresh record for each index keeps one source's state from being counted for the next.
        pipe_info info{};
        part_->GetResourceInfo(index, &info);
        downloading += info.state == p2sp_resource::DOWNLOADING;
    }
    return downloading;
}

resource_info_ex::totals sub_task_peers::totals() const {
    resource_info_ex::totals sum;
    if (part_) part_->GetByteTotals(&sum.received_bytes, &sum.second_bytes);
    return sum;
}

} // namespace ferrant
