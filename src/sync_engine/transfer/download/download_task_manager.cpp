#include "sync_engine/transfer/download/download_task_manager.h"

#include "platform/error.h"
#include "platform/files/file.h"
#include "plugin_support/files/temp_filename.h"
#include "sync_engine/state/paths/path_filter.h"
#include "sync_engine/state/paths/server_path.h"
#include "sync_engine/transfer/transfer_entry.h"

namespace halvesta {
namespace {

enum timer : std::uint32_t {
    timer_downloads = 200,
    timer_check = 204,
    timer_examine = 205,
    timer_install = 206,
};

// In milliseconds.
constexpr std::uint32_t download_period = 5000;
constexpr std::uint32_t check_period = 5000;
constexpr std::uint32_t examine_period = 500;
constexpr std::uint32_t install_period = 3000;

constexpr std::size_t examined_at_once = 30;
constexpr std::uint32_t tries_without_copy = 100; // while a removal is still to be carried out

bool is_as_installed(const download_item& item, const disk_view::sight& now) {
    if (item.dir == dir_flag::directory) return now.what == presence::folder;
    const local_record installed{.size = static_cast<std::int64_t>(item.size()),
                                 .mtime = item.entry->mtime,
                                 .ctime = item.entry->ctime};
    return now.what == presence::file && installed.describes(now.info);
}

} // namespace

download_task_manager::download_task_manager(const context& engine, listener& owner)
    : engine_(engine), owner_(owner), reports_(engine.http), spares_(engine.root),
      contents_(engine.state.tree(), engine.root.folder(), engine.cache),
      installer_(engine.state.tree(), engine.root, engine.clearer,
                 [this](const path_key& key) { owner_.look_at(key); }),
      queue_(engine.state.tree()),
      downloads_(engine.http, engine.database, spares_, queue_, reports_, *this) {}

download_task_manager::~download_task_manager() = default;

void download_task_manager::start() {
    restart_timer(timer_downloads, download_period, true);
    restart_timer(timer_check, check_period, true);
    restart_timer(timer_examine, examine_period, true);
    restart_timer(timer_install, install_period, true);
}

void download_task_manager::pause() {
    kill_timers();
    downloads_.stop();
}

void download_task_manager::clear() {
    queue_.clear();
    told_.clear();
    has_leftovers_ = true;
    done_count_ = 0;
    finish_if_empty();
}

void download_task_manager::add_path(const std::vector<path_key>& keys) {
    for (const path_key& key : keys) {
        const file_node* const node = engine_.state.tree().find(key);
        if (!node || node->server.state != server_state::changed) continue;
        download_item* const item = queue_.find(key);
        if (item && item->is_version_of(*node)) continue;
        if (item) remove(*item);
        queue_.add(*node);
    }
}

void download_task_manager::add_left_over(const std::vector<path_key>& keys) {
    add_path(keys);
    for (const path_key& key : keys)
        if (download_item* const item = queue_.find(key)) item->asks_session_server = true;
}

void download_task_manager::cancel_path(const path_key& key) {
    download_item* const item = queue_.find(key);
    if (!item) return;
    remove(*item);
    finish_if_empty();
}

void download_task_manager::on_local_change(const path_key& key) {
    if (const file_node* const node = engine_.state.tree().find(key)) contents_.add(*node);
    download_item* const item = queue_.find(key);
    if (item && item->state() == download_state::local_change)
        queue_.set_state(*item, download_state::queued);
}

void download_task_manager::on_timeout(std::uint32_t timer_id) {
    const bool is_idle = items_.empty() && !has_leftovers_ && without_room_.empty();
    if (is_idle || !engine_.root.is_present()) return;
    switch (timer_id) {
    case timer_downloads:
        queue_.begin_period();
        if (has_leftovers_) delete_leftovers();
        downloads_.start_next();
        break;
    case timer_check:
        downloads_.check();
        check_room();
        break;
    case timer_examine: examine_items(); break;
    case timer_install: install_ready(); break;
    }
    finish_if_empty();
}

// Examining.

void download_task_manager::examine_items() {
    for (download_item* const item : queue_.take_next(examined_at_once)) examine(*item);
    record_installed();
    if (!is_disk_full_) downloads_.start_next();
}

void download_task_manager::examine(download_item& item) {
    const file_node* const node = queue_.find_node(item);
    if (!node) return remove(item);
    // Its folder could not be flushed. It may have been edited since, or be lost with a disk that was pulled
    // out.
    if (item.entry && is_as_installed(item, look(*node)))
        return queue_.set_state(item, download_state::installed);
    item.entry.reset();
    if (leave_path_alone(item, *node)) return;
    if (item.dir == dir_flag::directory)
        place(item, *node);
    else
        fetch(item, *node);
}

// Moves the item on if its path is the service's version already, or if nothing may be done there for now.
// Returns false, and leaves the item as it is, if the path is to be changed.
bool download_task_manager::leave_path_alone(download_item& item, const file_node& node) {
    const disk_view::sight now = look(node);
    switch (const target_match match = match_target(node, now)) {
    case target_match::different: return false;
    case target_match::same:
        // A content was flushed when it was hashed.
        if (item.size() == 0) engine_.root.note_change(engine_.root.folder().make_local_path(node.path));
        set_installed(item, now.info);
        break;
    case target_match::out_of_bounds: report_problem(item, node); break;
    case target_match::unhashed:
    case target_match::unknown_edit:
        let_others_fetch(item);
        queue_.hold(item, download_state::local_change);
        if (match == target_match::unknown_edit) owner_.look_at(node.key);
    }
    return true;
}

// Gets the content of a file from wherever it is.
void download_task_manager::fetch(download_item& item, const file_node& node) {
    if (item.spare) return queue_.set_state(item, download_state::ready);
    if (!spares_.prepare()) return report_problem(item, node, platform::last_error());
    if (item.size() == 0) {
        const made_spare_file made = make_empty_spare_file(engine_.root.folder(), spares_.new_copy_path());
        if (made.result != spare_file_result::ready) return report_problem(item, node, made.error);
        return set_ready(item, made.file);
    }
    if (const file_path source = find_source(item); !source.empty()) return copy_or_move(item, source);
    if (!queue_.begin_fetch(item)) return;
    const file_path downloaded = spares_.download_path(item.gcid); // in an earlier run
    if (file_util::path_exists(downloaded))
        prepare(item, {.target = downloaded});
    else
        queue_.add_download(item);
}

// Returns a local file that should have the content, or an empty path.
file_path download_task_manager::find_source(const download_item& item) {
    const file_path source = contents_.find(item.gcid);
    if (!source.empty()) return source;
    const download_item* const fetcher = queue_.find_fetcher(item.gcid);
    const bool has_content = fetcher && fetcher->spare;
    if (!has_content || contents_.is_rejected(item.gcid, fetcher->spare->path)) return {};
    return fetcher->spare->path;
}

// Gets a content that this computer has in a file. Only this function decides whether to copy or to move:
//
// - The file is copied if that leaves enough of the disk free.
// - Otherwise a kept copy with the content is moved, whatever was to be copied. The item waits while another
//   one is moving that copy.
// - If there is none, but the service has removed the file, the item waits until that is applied here, which
//   makes the file a kept copy.
// - Else the file is copied as long as it fits.
//
// `has_failed` says that the copy did not fit. A quota, for one, does not show in the disk's free space.
void download_task_manager::copy_or_move(download_item& item, const file_path& source, bool has_failed) {
    const std::uint64_t needed = item.size() + items_.total_size(download_state::preparing);
    if (has_failed || lacking_space(engine_.root.folder().root(), needed) > 0) {
        if (local_contents::kept_copy* const kept = contents_.next_kept(item.gcid)) {
            if (is_moving(kept->mover, item)) return queue_.hold(item, download_state::failed);
            kept->mover = item.key();
            return prepare(item, {.source = kept->path, .target = spares_.new_copy_path(), .may_move = true});
        }
        if (will_be_kept(source) && item.failures < tries_without_copy) return retry_later(item);
    }
    if (has_failed) {
        retry_later(item);
        return note_disk_full(item);
    }
    // While the disk is full, one copy at a time finds out whether there is room again.
    if (is_disk_full_ && items_.any(download_state::preparing))
        return queue_.hold(item, download_state::failed);
    prepare(item, {.source = source, .target = spares_.new_copy_path()});
}

// Returns true if another item has a kept copy of this item's content, and is about to install it.
bool download_task_manager::is_moving(const path_key& mover, const download_item& item) const {
    const download_item* const other = items_.find(mover);
    return other && other != &item && other->gcid == item.gcid &&
           (other->state() == download_state::preparing || other->state() == download_state::ready);
}

// Returns true if the service has removed the file, and nothing has kept that from being applied here.
bool download_task_manager::will_be_kept(const file_path& file) const {
    const file_node* const node =
        engine_.state.tree().find(make_path_key(engine_.root.folder().to_server_path(file)));
    return node && node->server.state == server_state::removed && !node->server.is_refused;
}

// Downloading.

void download_task_manager::on_download_ended(download_item& item, const download_result& result) {
    if (result.is_complete) {
        prepare(item, {.target = result.path});
        note_room(item);
    } else {
        fail_download(item, "error " + std::to_string(result.error));
        if (result.error == download_result::disk_full) note_disk_full(item);
        const file_node* const node = queue_.find_node(item);
        if (result.is_refused_by_volume() && node && engine_.root.is_present()) tell_problem(item, *node);
    }
    if (!is_disk_full_) downloads_.start_next();
}

// The file gets its full size only after the first bytes have arrived, and that fails on a full disk.
void download_task_manager::on_download_progress(const download_item& item) {
    const std::string file = plugin_support::data_file_name(spares_.download_path(item.gcid).utf8());
    std::uint64_t size = 0;
    if (file_util::get_file_size(file_path::from_utf8(file), size) && size >= item.size()) note_room(item);
}

// Logs the reason, but not at every retry.
void download_task_manager::fail_download(download_item& item, const std::string& reason) {
    const file_node* const node = queue_.find_node(item);
    if (std::exchange(item.failure, reason) != reason && node)
        platform::write_debug_text("the download of " + platform::to_utf8(node->path) +
                                   " has failed: " + reason);
    item.asks_session_server = true;
    retry_later(item);
}

// Verifying.

// Has the item's spare file made.
void download_task_manager::prepare(download_item& item, spare_file_order order) {
    order.content_id = item.gcid;
    order.size = item.size();
    item.preparation = std::make_shared<const file_path>(order.target);
    queue_.set_state(item, download_state::preparing);
    const std::weak_ptr<const void> token = item.preparation;
    worker_.add(token, [this, token, order, key = item.key()] {
        made_spare_file made;
        platform::catch_bad_alloc(
            [&] { made = make_spare_file(engine_.root.folder(), order, [&] { return !token.expired(); }); });
        return [this, key, order, made] { on_prepared(key, order, made); };
    });
}

void download_task_manager::on_prepared(const path_key& key, const spare_file_order& order,
                                        const made_spare_file& made) {
    download_item& item = *queue_.find(key);
    item.preparation.reset();
    const bool is_local = !order.source.empty();
    switch (made.result) {
    case spare_file_result::ready:
        reports_.count_verified(item.gcid);
        set_ready(item, made.file);
        return note_room(item);
    case spare_file_result::source_missing: return queue_.set_state(item, download_state::queued);
    case spare_file_result::disk_full:
        if (is_local && !order.may_move) return copy_or_move(item, order.source, /*has_failed=*/true);
        retry_later(item);
        return note_disk_full(item);
    case spare_file_result::wrong_content:
        reports_.count_mismatch(item.gcid);
        delete_spare(order.target);
        [[fallthrough]];
    case spare_file_result::failed: break;
    }
    if (is_local) { // so it comes from elsewhere
        contents_.reject(item.gcid, order.source);
        return queue_.set_state(item, download_state::queued);
    }
    const bool is_wrong = made.result == spare_file_result::wrong_content;
    fail_download(item, is_wrong ? "it has another content" : "it cannot be read");
}

void download_task_manager::set_ready(download_item& item, const spare_file& spare) {
    item.spare = spare;
    queue_.set_state(item, download_state::ready);
    queue_.release_duplicates(item);
}

// Installing and recording.

void download_task_manager::install_ready() {
    for (download_item* const item : items_.select(items_.all, download_state::ready)) install(*item);
    record_installed();
}

void download_task_manager::install(download_item& item) {
    const file_node* const node = queue_.find_node(item);
    if (!node) return remove(item);
    if (leave_path_alone(item, *node)) return;
    if (item.spare->is_unchanged()) return place(item, *node);
    item.spare.reset();
    retry_later(item);
}

void download_task_manager::place(download_item& item, const file_node& node) {
    const bool is_folder = item.dir == dir_flag::directory;
    switch (is_folder ? installer_.make_folder(node.path) : installer_.place_file(node, *item.spare)) {
    case install_result::done: {
        // A file's size and times are those from before the move: what a program has saved since is a change.
        const file_util::file_info info = is_folder ? look(node).info : item.spare->info;
        item.spare.reset();
        return set_installed(item, info);
    }
    case install_result::try_soon: let_others_fetch(item); return queue_.hold(item, download_state::failed);
    case install_result::failed: return report_problem(item, node, platform::last_error());
    }
}

void download_task_manager::set_installed(download_item& item, const file_util::file_info& info) {
    item.entry = {item.key(), info.last_modified, info.birth_time};
    queue_.set_state(item, download_state::installed);
}

void download_task_manager::record_installed() {
    const std::vector<download_item*> installed = items_.select(items_.all, download_state::installed);
    if (installed.empty()) return;
    if (!engine_.root.flush()) {
        // They may be gone when a volume that was pulled out is back, so they are examined again.
        for (download_item* const item : installed) retry_later(*item);
        return;
    }
    std::vector<installed_entry> entries;
    std::vector<path_key> obsolete;
    for (download_item* const item : installed) {
        const file_node* const node = queue_.find_node(*item);
        if (!node) {
            remove(*item);
            continue;
        }
        if (!engine_.root.is_flushed(node->path)) {
            queue_.end_fetch(*item);
            retry_later(*item);
            continue;
        }
        entries.push_back(*item->entry);
        obsolete.push_back(item->key());
        // What was in the folder that the file has replaced has moved away with it.
        if (item->dir == dir_flag::file && engine_.state.tree().has_children(*node))
            owner_.look_at(node->key);
    }
    engine_.state.store_downloaded_entries(entries);
    for (const path_key& key : obsolete) finish(*queue_.find(key));
    owner_.cancel_transfers(obsolete);
}

void download_task_manager::finish(download_item& item) {
    const file_node& node = *engine_.state.tree().find(item.key());
    contents_.add(node);
    // What was there already is no news.
    if (installer_.take_placed(item.key()) && !is_lock_name(last_name(node.path))) {
        last_done_ = item.key();
        ++done_count_;
    }
    remove(item);
}

// Items.

disk_view::sight download_task_manager::look(const file_node& node) const {
    return disk_view(engine_.root.folder()).look(node.path);
}

void download_task_manager::delete_spare(const file_path& file) {
    if (engine_.root.is_present()) platform::delete_file(engine_.root.folder().without_links(file));
}

void download_task_manager::remove(download_item& item) {
    if (item.state() != download_state::installed) has_leftovers_ = true;
    if (item.spare && !item.spare->is_kept_copy) delete_spare(item.spare->path);
    told_.erase(item.key());
    queue_.remove(item);
}

// Others with the same content need not wait for an item that has to wait itself: they copy its spare file,
// or take the kept copy that it is.
void download_task_manager::let_others_fetch(const download_item& item) {
    if (!item.spare || item.spare->is_kept_copy) queue_.end_fetch(item);
}

void download_task_manager::retry_later(download_item& item) {
    item.task.reset();
    ++item.failures;
    queue_.hold(item, download_state::failed);
}

void download_task_manager::report_problem(download_item& item, const file_node& node, std::uint32_t error) {
    let_others_fetch(item);
    retry_later(item);
    if (!engine_.root.is_present()) return; // which explains everything
    if (error == platform::disk_full) return note_disk_full(item);
    tell_problem(item, node);
}

// Names the path to the user, but only once.
void download_task_manager::tell_problem(const download_item& item, const file_node& node) {
    engine_.icons.set_states({{node.path, file_state::failed}});
    if (told_.insert(item.key()).second) owner_.notify_problem(node.path);
}

// The item is tried again in any case.
void download_task_manager::note_disk_full(const download_item& item) {
    if (engine_.cache.make_room(item.size())) return;
    is_disk_full_ = true;
    if (without_room_.empty()) owner_.notify_disk_full();
    without_room_.insert(item.key());
}

void download_task_manager::note_room(const download_item& item) {
    is_disk_full_ = false;
    if (without_room_.erase(item.key()) > 0 && without_room_.empty()) owner_.notify_disk_has_room();
}

// A path needs no room once the service has removed it. One that has changed there is soon queued again.
void download_task_manager::check_room() {
    const std::size_t erased = std::erase_if(without_room_, [&](const path_key& key) {
        const file_node* const node = engine_.state.tree().find(key);
        return !node || node->server.state != server_state::changed;
    });
    if (erased == 0 || !without_room_.empty()) return;
    is_disk_full_ = false;
    owner_.notify_disk_has_room();
}

void download_task_manager::finish_if_empty() {
    if (!items_.empty()) return;
    contents_.clear();
    is_disk_full_ = false;
    installer_.forget_placed();
    if (const std::uint64_t count = std::exchange(done_count_, 0)) {
        has_leftovers_ = true; // a crash may have left files beside those that were needed until now
        owner_.notify_downloaded(last_done_, count);
    }
}

// The download service may still write files of a download that was stopped, so this goes on until there is
// nothing to delete.
void download_task_manager::delete_leftovers() {
    std::vector<std::string> gcids;
    std::vector<file_path> files;
    items_.for_each([&](const download_item& item) {
        gcids.push_back(item.gcid);
        if (item.spare) files.push_back(item.spare->path);
        if (item.preparation) files.push_back(*item.preparation);
    });
    has_leftovers_ = !spares_.delete_others(gcids, files);
}

// Figures.

std::size_t download_task_manager::count_held() const {
    return std::ranges::count_if(told_, [&](const path_key& key) {
        const download_state state = items_.find(key)->state();
        return state != download_state::downloading && state != download_state::preparing;
    });
}

void download_task_manager::append_transfers(transfer_list& list, std::size_t limit) const {
    const auto append = [&](transfer_kind kind, const std::vector<download_item*>& items) {
        limit -= items.size();
        for (const download_item* const item : items) {
            const file_node* const node = engine_.state.tree().find(item->key());
            if (!node) continue;
            transfer_item entry{.kind = kind, .path = {}, .size = item->size(), .done = 0, .speed = 0};
            if (kind == transfer_kind::downloaded) entry.done = entry.size;
            if (item->task) {
                const download_figures figures = item->task->figures();
                entry.done = figures.downloaded;
                entry.speed = figures.speed;
            }
            add_transfer(list, engine_.root.folder().make_local_path(node->path), entry);
        }
    };
    using enum download_state;
    append(transfer_kind::downloading, items_.select(limit, downloading));
    append(transfer_kind::downloaded, items_.select(limit, preparing, ready, installed));
    append(transfer_kind::waiting_to_download,
           items_.select(limit, queued, local_change, failed, duplicate, remote, remote_again));
}

} // namespace halvesta
