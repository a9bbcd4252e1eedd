#include "sync_engine/session/sync/commit_cycle.h"

#include "platform/threads/clock.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/base/text.h"
#include "sync_engine/session/commands/server_results.h"
#include "sync_engine/session/handlers/stat_counters.h"
#include "sync_engine/session/sync/remote_changes.h"
#include "sync_engine/session/texts/display_texts.h"
#include "sync_engine/state/changes/change_record.h"

namespace halvesta {
namespace {

enum timer : std::uint32_t { timer_commit = 402 };

// In milliseconds.
constexpr std::uint32_t commit_period = 2000;
constexpr std::uint32_t pause_after_failure = 30'000;

constexpr std::size_t max_records = 250;

// What the service answers to one change of a commit.
enum entry_result : std::uint16_t {
    entry_accepted = 0,
    entry_removal_outdated = 10602, // it holds another version than the one that was removed here
    entry_no_space = 10801,
};

// Returns what the service holds at the path once it has carried out its waiting change.
pending_details held_after(const local_record& local) {
    return local.state == local_state::removed ? pending_details() : pending_details{local.gcid, local.dir};
}

} // namespace

commit_cycle::commit_cycle(const proxy_settings& proxy, sync_state& state, upload_dispatcher& uploads,
                           account_session& session, user_notices& notices, problem_notices& problems,
                           listener& owner)
    : state_(state), uploads_(uploads), session_(session), notices_(notices), problems_(problems),
      owner_(owner), computer_name_(wide_to_utf8(read_computer_name())), handler_(proxy, *this) {}

void commit_cycle::start() {
    restart_timer(timer_commit, commit_period, true);
}

void commit_cycle::reconnect() {
    handler_.give_up();
    last_failure_.reset();
}

void commit_cycle::clear() {
    handler_.reset();
    waiting_.clear();
    in_flight_.clear();
    refused_removals_.clear();
    last_failure_.reset();
}

void commit_cycle::on_timeout(std::uint32_t) {
    if (!state_.write_owed_rows()) return;
    const bool pauses = last_failure_ && platform::tick64() - *last_failure_ <= pause_after_failure;
    if (!pauses && !waiting_.empty() && !is_committing() && owner_.can_commit()) send_commit();
}

void commit_cycle::send_commit() {
    debug_assert(in_flight_.empty());
    std::vector<commit_record> records;
    waiting_.take(max_records, [&](const pending_change& change) { return add_record(change, records); });
    if (records.empty()) return;
    if (!note_sent()) return take_back();
    handler_.send({.session_id = session_.session_id(),
                   .computer_name = computer_name_,
                   .root_version = state_.root_version(),
                   .records = std::move(records)});
}

// Stores what is about to be sent. The program may end before the answer comes, and the user's next changes
// would then be taken for older than their own news.
bool commit_cycle::note_sent() {
    sent_before_ = state_.get_sent_changes();
    sent_changes all = sent_before_;
    for (const sent_change& each : in_flight_) all.emplace(each.change.key, each.held);
    return state_.set_sent_changes(all);
}

// Forgets what was sent with the commit under way alone, because the service has carried out none of it. If
// it counted, another client's removal of an equal file would remove the one here.
void commit_cycle::forget_sent() {
    state_.set_sent_changes(sent_before_);
}

// Has the changes of the commit under way wait again, before all others.
void commit_cycle::take_back() {
    const std::vector<sent_change> sent = std::exchange(in_flight_, {});
    for (auto change = sent.rbegin(); change != sent.rend(); ++change) {
        if (!state_.tree().find(change->change.key)) count_stat_code(path_without_node);
        waiting_.put_back(change->change);
    }
}

// Returns true if the service's own change of the path, or of a folder above it, must be applied first: the
// folder may have to make room, with all that is in it. What is in a folder that replaces a file waits for
// the folder, or other clients would find the file in its way. A file that replaces a folder will make room
// for what others have put into that.
bool commit_cycle::must_wait(const file_node& node) const {
    for (const file_node* at = &node; at; at = state_.tree().parent_of(*at)) {
        if (at->server.state != server_state::none) return true;
        if (at != &node && at->local.is_pending() && at->local.details->dir == dir_flag::file) return true;
    }
    if (node.is_dir() || !state_.tree().has_children(node)) return false;
    return std::ranges::any_of(state_.tree().collect_subtree(node), [&](const path_key& key) {
        const file_node& below = *state_.tree().find(key);
        return below.server.state != server_state::none || was_present(below);
    });
}

// A change that the path's next one has overtaken is dropped.
pending_commits::verdict commit_cycle::add_record(const pending_change& change,
                                                  std::vector<commit_record>& records) {
    using enum pending_commits::verdict;
    const file_node* const node = state_.tree().find(change.key);
    if (!node || !node->local.is_waiting() || node->local.action_id != change.action_id) return drop;
    if (must_wait(*node)) return keep;
    const local_record& local = node->local;
    vorhelm_assert(!node->has_content() || !local.gcid.empty());
    const bool is_removal = local.state == local_state::removed;
    records.push_back({.action_id = change.action_id,
                       .action = is_removal ? entry_removed : entry_changed,
                       .is_folder = node->is_dir(),
                       .path = node->path,
                       .old_content_id = local.details->old_gcid,
                       .extension = wide_to_utf8(file_path(node->path).extension()),
                       .content_hash = local.gcid,
                       .size = static_cast<std::uint64_t>(std::max<std::int64_t>(local.size, 0))});
    in_flight_.push_back({change, held_after(local)});
    return take;
}

void commit_cycle::on_commit_ok(const commit_answer& response) {
    std::map<std::string_view, std::uint16_t> results;
    for (const commit_result& file : response.files) results[file.action_id] = file.result;
    outcome all;
    for (const sent_change& sent : std::exchange(in_flight_, {})) {
        const auto found = results.find(sent.change.action_id);
        apply_result(sent, found == results.end() ? no_result : found->second, all);
    }
    if (response.root_version == state_.root_version()) forget_sent();
    state_.store_local_actions(all.accepted, std::max(response.root_version, state_.root_version()));
    if (!all.to_upload.empty()) uploads_.check_upload_in_sec(all.to_upload);

    owner_.set_space(response.total_space, response.used_space);
    update_space_notice(all.is_space_short);
    owner_.on_commit_ended(all.wants_ping);
}

void commit_cycle::apply_result(const sent_change& sent, std::uint16_t result, outcome& all) {
    const auto& [key, action_id] = sent.change;
    const file_node* const node = state_.tree().find(key);
    const bool is_latest = node && node->local.action_id == action_id;
    if (result != entry_accepted) {
        if (!node) count_stat_code(path_without_node); // sync_state counts the accepted ones
        last_failure_ = platform::tick64();
        count_server_code(327, result);
        if (is_latest) refuse(sent, result, all);
        return;
    }
    accept(sent, all.accepted);
}

// Notes a change that the service has carried out. Its upload stays in the queue until then.
void commit_cycle::accept(const sent_change& sent, std::vector<accepted_change>& accepted) {
    const auto& [key, action_id] = sent.change;
    const file_node* const node = state_.tree().find(key);
    if (node && node->local.action_id == action_id) uploads_.remove_file(key);
    accepted.push_back({key, action_id, sent.held});
}

void commit_cycle::refuse(const sent_change& sent, std::uint16_t result, outcome& all) {
    const auto& [key, action_id] = sent.change;
    switch (result) {
    case entry_removal_outdated:
        // The service keeps its version if it has no news of the path that would explain the difference.
        if (refused_removals_.erase(action_id) > 0) {
            problems_.notify(text_id::removal_refused, state_.tree().find(key)->path);
            all.accepted.push_back({key, action_id, {}});
            return;
        }
        refused_removals_.insert(action_id);
        all.wants_ping = true;
        break;
    case entry_no_space:
        all.is_space_short = true;
        state_.mark_node_error(key, action_id);
        break;
    case result_content_missing:
        if (!state_.tree().find(key)->has_content()) break;
        uploads_.remove_file(key);
        all.to_upload.push_back(key);
        return;
    }
    waiting_.add(sent.change);
}

void commit_cycle::on_commit_failed(command_failure failure, const commit_answer* response,
                                    const commit_request&) {
    last_failure_ = platform::tick64();
    if (failure == command_failure::server_error || failure == command_failure::unreachable) forget_sent();
    take_back();

    const std::uint16_t result = response ? response->result : no_result;
    if (result == result_wrong_credentials) session_.notify_failure(sync_result::refused);
    if (result == commit_answer::outdated) owner_.set_space(response->total_space, response->used_space);
    owner_.on_commit_ended(result == commit_answer::outdated || is_session_lost(result));
}

void commit_cycle::find_own_changes(const update_answer& update) {
    const sent_changes sent = state_.get_sent_changes();
    if (sent.empty()) return;
    const bool is_first = state_.root_version() == 0; // it names all that was ever removed
    std::vector<accepted_change> carried_out;
    for (const server_change& change : update.changes) {
        const path_key key = make_path_key(change.path);
        const file_node* const node = state_.tree().find(key);
        if (!node || !node->local.is_waiting()) continue;
        pending_details held = held_after(change);
        if (change.kind == entry_removed && !is_first && !sent.contains({key, held}))
            held = held_before(change);
        if (!sent.contains({key, held})) continue;
        const bool is_removed = node->local.state == local_state::removed;
        const bool is_latest = is_removed == held.old_gcid.empty() && held == held_after(node->local);
        accept({{key, is_latest ? node->local.action_id : std::string()}, held}, carried_out);
    }
    if (!carried_out.empty()) state_.store_local_actions(carried_out);
}

void commit_cycle::update_space_notice(bool is_short) {
    if (is_short)
        notify_space_short();
    else if (space_full_)
        notices_.notify_quota_cleared();
    space_full_ = is_short;
}

void commit_cycle::notify_space_short() {
    notices_.notify_space_short(uploads_.queue_size(), uploads_.total_bytes());
}

} // namespace halvesta
