#include "sync_engine/session/sync/folder_sync.h"

#include "plugin_support/base/assertion.h"

#include <algorithm>

namespace halvesta {
namespace {

constexpr std::size_t max_listed_transfers = 50;

} // namespace

folder_sync::folder_sync(const file_path& root, const context& engine, listener& owner)
    : engine_(engine), owner_(owner), folder_(root),
      problems_(
          folder_, engine.locale,
          [this](text_id what, std::u16string_view text) { engine_.notices.notify_text(what, text); },
          [this](text_id what, std::u16string_view text) { engine_.notices.take_back_text(what, text); }),
      state_(engine.stores.database, engine.icons), uploads_(engine.http, state_, folder_, *this),
      commits_(engine.stores.proxy, state_, uploads_, engine.session, engine.notices, problems_, *this),
      outgoing_(folder_, state_, uploads_, commits_, problems_, *this),
      root_(
          folder_, [this] { return is_root_present(); },
          [this](const std::u16string& folder) { problems_.notify(text_id::unreadable, folder); }),
      cache_(root_), clearer_(root_, cache_, engine.locale),
      remote_(engine.stores.database, root_, clearer_, state_, engine.icons, engine.notices, problems_,
              *this),
      downloads_({engine.http, engine.stores.database, state_, root_, cache_, clearer_, engine.icons}, *this),
      changes_(folder_, engine.stores.database, state_, problems_, *this, engine.ping_period) {}

folder_sync::~folder_sync() {
    debug_assert(carries_on_all_changes());
}

// Returns false if a change is under way although no part has any work left.
bool folder_sync::carries_on_all_changes() const {
    const bool has_sent_all = outgoing_.hashing_count() == 0 && outgoing_.retry_count() == 0 &&
                              uploads_.queue_size() == 0 && commits_.size() == 0;
    const bool has_received_all = scan_done_ && !lacks_update_ && remote_.size() == 0 && downloads_.is_idle();
    const file_tree& tree = state_.tree();
    return std::ranges::none_of(tree.collect_subtree(tree.root()), [&](const path_key& key) {
        const file_node& node = *tree.find(key);
        const bool is_being_sent = node.local.is_waiting() && node.local.under_way_since != 0;
        return (has_sent_all && is_being_sent) ||
               (has_received_all && node.server.state != server_state::none);
    });
}

void folder_sync::set_session() {
    const account_session& session = engine_.session;
    state_.set_url_index(engine_.stores.database.index_of_url(session.file_server_url()));
    uploads_.set_session(session.user_id(), session.session_id(), session.file_server_url());
    downloads_.set_session(session.user_id(), session.session_id(), session.file_server_url());
}

bool folder_sync::apply_update(const update_answer& update) {
    debug_assert(scan_done_);
    debug_assert(!is_committing());
    commits_.find_own_changes(update);
    const bool is_recorded = remote_.apply(update);
    lacks_update_ |= !is_recorded;
    return is_recorded;
}

void folder_sync::pause() {
    paused_ = true;
    uploads_.pause();
    commits_.pause();
    remote_.pause();
    downloads_.pause();
}

void folder_sync::resume() {
    paused_ = false;
    uploads_.resume();
    start_parts();
}

void folder_sync::reconnect() {
    commits_.reconnect();
    if (paused_) return;
    pause();
    resume();
}

// Begins what needs the first scan's picture of the folder, or goes on with it.
void folder_sync::start_parts() {
    if (!scan_done_ || paused_) return;
    commits_.start();
    remote_.start();
    downloads_.start();
}

void folder_sync::start_over() {
    outgoing_.clear();
    uploads_.clear();
    commits_.clear();
    remote_.clear();
    downloads_.clear();
    start_parts();
    changes_.rescan();
}

void folder_sync::on_scan_done() {
    scan_done_ = true;
    cache_.start();
    std::vector<path_key> left_over; // changes of the service that the last run has not carried out
    for (const path_key& key : state_.tree().collect_subtree(state_.tree().root()))
        if (state_.tree().find(key)->server.state != server_state::none) left_over.push_back(key);
    downloads_.add_left_over(left_over); // at once, since it deletes partial downloads that it does not need
    remote_.add_pending_paths(left_over);
    start_parts();
    owner_.on_scan_done();
}

void folder_sync::submit_changes(std::vector<path_key> keys) {
    outgoing_.submit_changes(keys);
    for (const path_key& key : keys) downloads_.on_local_change(key);
}

void folder_sync::cancel_transfers(const std::vector<path_key>& keys) {
    outgoing_.cancel_transfers(keys);
    for (const path_key& key : keys) commits_.cancel(key);
}

void folder_sync::add_uploaded(std::vector<uploaded_file> files) {
    for (uploaded_file& file : files) commits_.add_pending_change({file.key, std::move(file.action_id)});
}

void folder_sync::look_again(const std::vector<std::u16string>& paths) {
    for (const std::u16string& path : paths) changes_.look_at(path);
}

std::u16string folder_sync::local_path_of(const path_key& key) const {
    const file_node* const node = state_.tree().find(key);
    return node ? folder_.make_local_path(node->path).text() : std::u16string();
}

void folder_sync::notify_downloaded(const path_key& last, std::uint64_t count) {
    if (count == 1)
        engine_.notices.notify_file_downloaded(local_path_of(last));
    else
        engine_.notices.notify_files_downloaded(local_path_of(last), count);
}

void folder_sync::on_space_short(const uploaded_file& file) {
    state_.mark_node_error(file.key, file.action_id);
    commits_.notify_space_short();
}

bool folder_sync::can_commit() const {
    const bool has_all_news = state_.root_version() == state_.known_version();
    return has_all_news && engine_.session.logged_in() && is_root_present() && owner_.is_between_commands();
}

bool folder_sync::is_idle() const {
    return scan_done_ && changes_.is_idle() && outgoing_.hashing_count() == 0 &&
           outgoing_.retry_count() == 0 && uploads_.queue_size() == 0 && remote_.size() == 0 &&
           downloads_.is_idle() && commits_.size() == 0;
}

void folder_sync::describe(sync_progress& progress) const {
    progress.scan_done = scan_done_ || !is_root_present(); // the first scan waits for a missing root
    progress.blocked = !is_root_present() || state_.owes_rows() || commits_.space_full() ||
                       uploads_.quota_failed() || downloads_.is_blocked();
    progress.idle = is_idle();
    progress.hashing = outgoing_.hashing_count();
    // A file that waits for its commit counts as an upload until then.
    progress.preparing = changes_.pending_count() + remote_.size() - remote_.count_waiting() +
                         commits_.size() - std::min(commits_.size(), uploads_.count_done());
    progress.downloads = {downloads_.file_count() - downloads_.count_held(), downloads_.total_speed()};
    progress.uploads = {uploads_.queue_size(), uploads_.total_speed()};
    progress.waiting =
        outgoing_.retry_count() + uploads_.count_held() + remote_.count_waiting() + downloads_.count_held();
}

// Each direction gets half of the list, and what the other leaves.
transfer_list folder_sync::transfers() const {
    constexpr std::size_t half = max_listed_transfers / 2;
    const std::size_t uploads = std::min(uploads_.queue_size(), max_listed_transfers);
    const std::size_t downloads =
        std::min(downloads_.file_count(), max_listed_transfers - std::min(uploads, half));
    transfer_list list;
    downloads_.append_transfers(list, downloads);
    uploads_.append_transfers(list, max_listed_transfers - downloads);
    return list;
}

} // namespace halvesta
