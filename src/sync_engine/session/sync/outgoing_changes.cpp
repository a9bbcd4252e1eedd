#include "sync_engine/session/sync/outgoing_changes.h"

#include "sync_engine/state/changes/disk_view.h"
#include "sync_engine/state/stores/block_list.h"

namespace halvesta {
namespace {

enum timer : std::uint32_t { timer_retry = 409 };
constexpr std::uint32_t retry_period = 10'000; // in milliseconds

hash_request request_for(const file_node& node) {
    return {.key = node.key,
            .tag = node.local.action_id,
            .path = node.path,
            .size = static_cast<std::uint64_t>(node.local.size),
            .mtime = node.local.mtime,
            .is_folder = node.is_dir()};
}

// Returns false also if the journal has lost a part of what the upload needs: the file is hashed again then.
bool is_hashed(const local_record& local) {
    const std::uint64_t chunks =
        (static_cast<std::uint64_t>(local.size) + file_chunk_size - 1) / file_chunk_size;
    return local.gcid.size() == no_content_id.size() && local.block_list.size() == chunks;
}

hash_entry entry_of(const hash_result& result) {
    hash_entry entry{.key = result.request.key,
                     .action_id = result.request.tag,
                     .gcid = result.content_id,
                     .block_list = {},
                     .is_open = result.is_open};
    for (std::size_t i = 0; i < result.group_hashes.size(); ++i)
        entry.block_list.push_back({.index = static_cast<std::int32_t>(i),
                                    .hash = result.group_hashes[i],
                                    .range = file_chunk_range(i, result.request.size)});
    return entry;
}

} // namespace

outgoing_changes::outgoing_changes(const sync_folder& folder, sync_state& state, upload_dispatcher& uploads,
                                   commit_cycle& commits, problem_notices& problems, listener& owner)
    : folder_(folder), state_(state), uploads_(uploads), commits_(commits), problems_(problems),
      owner_(owner),
      hashing_(folder, [this](std::vector<hash_result> results) { on_hash_results(results); }) {
    restart_timer(timer_retry, retry_period, true);
}

void outgoing_changes::submit_changes(const std::vector<path_key>& keys) {
    std::vector<hash_request> to_hash;
    std::vector<path_key> to_upload;
    for (const path_key& key : keys) {
        const file_node* const node = state_.tree().find(key);
        if (!node || !node->local.is_waiting()) continue;
        if (node->local.state == local_state::removed)
            commits_.add_pending_change({key, node->local.action_id});
        else if (!node->has_content() || !is_hashed(node->local))
            to_hash.push_back(request_for(*node));
        else
            to_upload.push_back(key);
    }
    if (!to_hash.empty()) hashing_.add_requests(std::move(to_hash));
    if (!to_upload.empty()) uploads_.check_upload_in_sec(to_upload);
}

void outgoing_changes::cancel_transfers(const std::vector<path_key>& keys) {
    hashing_.cancel(keys);
    for (const path_key& key : keys) {
        unreadable_.erase(key);
        uploads_.remove_file(key);
    }
}

void outgoing_changes::clear() {
    unreadable_.clear();
    hashing_.clear();
}

void outgoing_changes::on_hash_results(const std::vector<hash_result>& results) {
    std::vector<hash_entry> hashed;
    std::vector<path_key> known;
    for (const hash_result& result : results) {
        const hash_request& request = result.request;
        const file_node* const node = state_.tree().find(request.key);
        if (!node || node->local.action_id != request.tag) continue; // the path has changed again
        switch (result.code) {
        case hash_code::hashed:
            state_.clear_node_error(request.key);
            if (!node->has_content()) {
                commits_.add_pending_change({request.key, request.tag});
                break;
            }
            problems_.forget(text_id::unreadable, request.path);
            hashed.push_back(entry_of(result));
            known.push_back(request.key);
            break;
        case hash_code::changed: owner_.on_file_changed(request.key); break;
        case hash_code::cancelled: break;
        default: on_unreadable(result, *node);
        }
    }
    if (hashed.empty()) return;
    state_.store_hash_results(hashed);
    submit_changes(known);
    for (const path_key& key : known) owner_.on_content_known(key);
}

// Names the file only when it has failed again: another program may have held it for a moment.
void outgoing_changes::on_unreadable(const hash_result& result, const file_node& node) {
    const hash_request& request = result.request;
    const bool is_to_blame = node.local.state == local_state::failed && result.code != hash_code::no_memory;
    if (is_to_blame && disk_view(folder_).look(request.path).what == presence::file)
        problems_.notify(text_id::unreadable, request.path);
    if (state_.mark_node_error(request.key, request.tag)) unreadable_.insert_or_assign(request.key, request);
}

void outgoing_changes::on_timeout(std::uint32_t) {
    std::vector<hash_request> again;
    for (const auto& [key, request] : unreadable_) again.push_back(request);
    unreadable_.clear();
    if (!again.empty()) hashing_.add_requests(std::move(again));
}

} // namespace halvesta
