#include "sync_engine/state/changes/file_change_transaction.h"

#include "plugin_support/base/assertion.h"
#include "sync_engine/state/paths/path_filter.h"

#include <algorithm>
#include <functional>

namespace halvesta {
namespace {

enum timer : std::uint32_t {
    timer_hand_over = 405,
    timer_root = 1,
    timer_unwatched = 2,
};

// In milliseconds.
constexpr std::uint32_t hand_over_period = 1000;
constexpr std::uint32_t root_period = 3000;
constexpr std::uint64_t quiet_time = 3000;

constexpr std::uint32_t max_batches = 30; // until changes are handed over although it is not quiet

text_id text_of(scan_problem what) {
    switch (what) {
    case scan_problem::left_out: return text_id::not_synced;
    case scan_problem::unnameable: return text_id::names_not_synced;
    case scan_problem::unreadable: return text_id::unreadable;
    case scan_problem::unwatched: return text_id::folder_unwatched;
    }
    return {};
}

} // namespace

file_change_transaction::file_change_transaction(const sync_folder& folder, SyncDatabase& database,
                                                 sync_state& state, problem_notices& notices,
                                                 change_listener& listener, std::uint32_t scan_period)
    : folder_(folder), database_(database), state_(state), listener_(listener), notices_(notices),
      classifier_(
          folder, state, [this] { return root_.is_known(); },
          [this](const std::vector<path_key>& keys) { listener_.cancel_transfers(keys); }),
      vanishing_(state.tree()), root_(folder, database), scan_(folder, database, state, watch_, *this),
      watcher_(folder, watch_, scan_,
               [this](std::vector<change_record> records) { post_records(std::move(records), true); }) {
    set_timer(timer_hand_over, hand_over_period, true);
    set_timer(timer_root, root_period, true);
    set_timer(timer_unwatched, scan_period, true);
    update_root();
}

void file_change_transaction::look_at(const path_key& key) {
    if (const file_node* const node = state_.tree().find(key)) look_at(node->path);
}

void file_change_transaction::look_at(const std::u16string& path) {
    debug_assert(is_loaded());
    const file_node* const node = state_.tree().find(make_path_key(path));
    if (node && node->local.is_pending()) state_.set_under_way(node->key, false);
    note_batch();
    // It is handed over with the next tick, before a program that writes it now and then does so again.
    if (node && is_small(*node)) batches_ = max_batches;
    classifier_.add({{.path = path}});
    classify_soon();
}

void file_change_transaction::rescan() {
    drop_unstored_nodes();
    doubt_root();
    update_root();
}

std::size_t file_change_transaction::pending_count() const {
    return scan_.pending_count() + watcher_.pending_count() + posted_ + classifier_.pending_count() +
           classifier_.waiting_count() + noticed_.size();
}

void file_change_transaction::on_timeout(std::uint32_t timer_id) {
    switch (timer_id) {
    case timer_hand_over: look_at_waiting(); return hand_over();
    case timer_root: return update_root();
    case timer_unwatched: return look_again();
    }
}

// Looks at the files whose change had to wait.
void file_change_transaction::look_at_waiting() {
    classifier_.add_waiting();
    if (classifier_.pending_count() > 0) classify_soon();
}

// Looks at all that gives no notice when it changes.
void file_change_transaction::look_again() {
    if (root_state_ != root_state::present) return;
    debug_assert(is_every_change_carried_on());
    scan_.scan_unwatched();
    for (const std::u16string& path : std::exchange(unknown_, {})) classifier_.add({{.path = path}});
    if (classifier_.pending_count() > 0) classify_soon();
}

// Returns false if a waiting change is neither on its way to the service nor noted here. It would never
// arrive. That is right only for a name that an earlier version has synced, and that is ignored now.
bool file_change_transaction::is_every_change_carried_on() const {
    const bool is_more_to_examine =
        classifier_.pending_count() + classifier_.waiting_count() > 0 || !unknown_.empty();
    if (stage_ != stage::running || is_more_to_examine) return true;
    const file_tree& tree = state_.tree();
    disk_view disk(folder_);
    return std::ranges::all_of(tree.collect_subtree(tree.root()), [&](const path_key& key) {
        const file_node& node = *tree.find(key);
        return !node.local.is_waiting() || node.local.under_way_since != 0 || noticed_keys_.contains(key) ||
               disk.look(node.path).what == presence::ignored;
    });
}

// What was seen while the root was missing counts for nothing, so a root that is back is scanned.
void file_change_transaction::update_root() {
    if (!database_.is_open()) return;
    const sync_root::finding found = root_.check(root_state_ == root_state::unseen);
    report_cache_folder();
    const bool is_taken = found == sync_root::finding::taken;
    if (is_taken) drop_unstored_nodes();
    const bool is_present = found != sync_root::finding::missing;
    const root_state before =
        std::exchange(root_state_, is_present ? root_state::present : root_state::missing);
    const bool was_missing = before == root_state::missing;
    if (is_present == was_missing) report_root();
    if (!is_present) return;
    const bool is_back = before != root_state::present;
    if (is_back) root_.close_cache_folder();
    if (is_back || is_taken || stage_ == stage::unread || is_root_unwatched()) start_scan();
}

void file_change_transaction::doubt_root() {
    if (root_state_ == root_state::present) root_state_ = root_state::in_doubt;
}

// Returns true if the root's watch has ended with its volume, which was mounted anew before anybody looked.
bool file_change_transaction::is_root_unwatched() {
    return !scan_.is_scanning_all() &&
           watch_.is_replaced(folder_.root().utf8(), platform::folder_watch::if_link::follow);
}

// Posted, because the listener may not exist completely yet.
void file_change_transaction::report_root() {
    mailbox_.post([this, is_missing = root_state_ == root_state::missing] {
        listener_.on_root_changed();
        if (is_missing)
            notices_.notify(text_id::root_missing, u"/");
        else
            notices_.forget(text_id::root_missing, u"/");
    });
}

// Without the cache folder nothing can be downloaded, replaced or removed here.
void file_change_transaction::report_cache_folder() {
    const std::u16string path = u'/' + std::u16string(cache_folder_name);
    if (root_.is_cache_name_taken())
        notices_.notify(text_id::cache_name_taken, path);
    else
        notices_.forget(text_id::cache_name_taken, path);
}

void file_change_transaction::start_scan() {
    if (stage_ == stage::unread) {
        stage_ = stage::loading;
        scan_.load_journal();
    }
    scan_.scan_all();
}

// Forgets the nodes if the journal is empty. They describe another folder, or what the user wants forgotten.
void file_change_transaction::drop_unstored_nodes() {
    if (is_loaded() && database_.is_journal_empty()) state_.clear();
}

// Called by the threads.

void file_change_transaction::on_records(std::vector<change_record> records) {
    post_records(std::move(records), false);
}

void file_change_transaction::post_records(std::vector<change_record> records, bool is_noticed) {
    posted_ += records.size();
    mailbox_.post([this, is_noticed, records = std::move(records)]() mutable {
        posted_ -= records.size();
        if (is_noticed) note_batch();
        classifier_.add(std::move(records));
        classify_soon();
    });
}

void file_change_transaction::on_problem(scan_problem what, const std::u16string& path) {
    mailbox_.post([this, what, path] { notices_.notify(text_of(what), path); });
}

void file_change_transaction::on_readable(const std::u16string& path) {
    mailbox_.post([this, path] { notices_.forget(text_id::unreadable, path); });
}

void file_change_transaction::on_loaded(std::optional<std::vector<path_key>> waiting) {
    mailbox_.post([this, waiting = std::move(waiting)]() mutable {
        debug_assert(stage_ == stage::loading);
        stage_ = waiting ? stage::first_scan : stage::unread;
        if (waiting) loaded_ = std::move(*waiting);
        // It was emptied while it was read, and the scan may have taken the nodes for valid since.
        if (state_.tree().has_children(state_.tree().root()) && database_.is_journal_empty()) rescan();
        classify_soon();
    });
}

void file_change_transaction::on_scan_done() {
    mailbox_.post([this] { classify_soon(); });
}

// Classification.

void file_change_transaction::classify_soon() {
    if (!std::exchange(is_classifying_, true)) mailbox_.post([this] { classify(); });
}

void file_change_transaction::classify() {
    is_classifying_ = false;
    if (root_state_ != root_state::present || !is_loaded()) return;
    change_classifier::outcome found = classifier_.classify_slice();
    if (found.is_root_missing) {
        doubt_root();
        return update_root();
    }
    unknown_.insert(found.unknown.begin(), found.unknown.end());
    for (std::u16string& path : found.folders) scan_.scan(std::move(path), false);
    if (!found.left_out.empty()) notices_.notify(text_id::not_synced, found.left_out);
    if (found.is_scanned)
        submit(found.changed);
    else
        note(found.changed);
    if (classifier_.pending_count() > 0)
        classify_soon();
    else if (stage_ == stage::first_scan && !scan_.is_scanning_all() && posted_ == 0)
        finish_first_scan();
}

void file_change_transaction::finish_first_scan() {
    stage_ = stage::running;
    submit(std::exchange(loaded_, {}));
    listener_.on_scan_done();
}

// Handing over.

// Keeps changes until they are handed over.
void file_change_transaction::note(const std::vector<path_key>& changed) {
    const std::size_t known = noticed_.size();
    for (const path_key& key : changed)
        if (noticed_keys_.insert(key).second) noticed_.push_back(key);
    vanishing_.note(std::span(noticed_).subspan(known));
}

void file_change_transaction::note_batch() {
    last_batch_ = platform::tick64();
    ++batches_;
}

void file_change_transaction::hand_over() {
    const bool is_quiet = platform::tick64() - last_batch_ >= quiet_time;
    const bool is_due = is_quiet || batches_ >= max_batches;
    if (noticed_.empty() || !is_due || !is_root_present()) return;
    batches_ = 0;
    debug_assert(noticed_keys_.size() == noticed_.size());
    if (is_quiet) vanishing_.clear();
    std::vector<path_key> due = std::exchange(noticed_, {});
    noticed_ = vanishing_.take_from(due);
    for (const path_key& key : due) noticed_keys_.erase(key);
    submit(due);
}

// Takes back the removals of what is hidden by now. Who moves a folder to another disk and puts a link in its
// place leaves a moment in which its files are missing. Only some of them may have been looked at then.
void file_change_transaction::take_back_removals(const std::vector<path_key>& keys) {
    std::vector<path_key> hidden;
    disk_view disk(folder_);
    for (const path_key& key : keys) {
        const file_node* const node = state_.tree().find(key);
        if (!node || node->local.state != local_state::removed || node->local.under_way_since != 0) continue;
        const presence what = disk.look(node->path).what;
        if (what != presence::left_out && what != presence::unknown) continue;
        unknown_.insert(node->path);
        hidden.push_back(key);
    }
    if (!hidden.empty()) state_.take_back_removals(hidden);
}

// Leaves out what no longer waits, and what comes twice. Removals go first, those of the longest paths before
// all others. A removed folder takes along what was removed from it before: that may still be in noticed_ or
// loaded_, and must not come again, behind the folder.
void file_change_transaction::submit(const std::vector<path_key>& keys) {
    take_back_removals(keys);
    std::vector<const file_node*> removed, changed;
    std::unordered_set<path_key, path_key::hash> known;
    const file_tree& tree = state_.tree();
    const auto add = [&](const file_node& node) {
        const bool is_removed = node.local.state == local_state::removed;
        if (!node.local.is_waiting() || (is_removed && node.local.under_way_since != 0)) return;
        if (!known.insert(node.key).second) return;
        state_.set_under_way(node.key, true);
        (is_removed ? removed : changed).push_back(&node);
    };
    for (const path_key& key : keys) {
        const file_node* const node = tree.find(key);
        if (!node) continue;
        add(*node);
        if (node->local.state != local_state::removed) continue;
        for (const path_key& below_key : tree.collect_subtree(*node)) {
            const file_node& below = *tree.find(below_key);
            if (below.local.state == local_state::removed) add(below);
        }
    }
    std::ranges::stable_sort(removed, std::greater(),
                             [](const file_node* node) { return node->path.size(); });
    std::vector<path_key> waiting;
    for (const file_node* node : removed) waiting.push_back(node->key);
    for (const file_node* node : changed) waiting.push_back(node->key);
    if (!waiting.empty()) listener_.submit_changes(std::move(waiting));
}

} // namespace halvesta
