#include "sync_engine/transfer/upload/upload_queue.h"

#include "platform/threads/clock.h"

#include <algorithm>
#include <unordered_set>

namespace halvesta {
namespace {

constexpr std::uint32_t hold_time = 30'000;

bool is_waiting_for_upload(const file_node& node) {
    return node.has_content() && !node.local.block_list.empty();
}

bool has_what_it_needs(const upload_file& file, upload_state next) {
    switch (next) {
    case upload_state::checking: return true;
    case upload_state::queued:
    case upload_state::uploading:
    case upload_state::failed: return !file.missing.empty();
    default: return false; // a list that wakes it, which other functions of the queue see to
    }
}

bool has_own_key(const std::pair<std::string_view, upload_file*>& entry) {
    return entry.first.data() == entry.second->gcid.data();
}

} // namespace

void upload_queue::add(const path_key& key) {
    const file_node* const node = tree_.find(key);
    if (!node || !is_waiting_for_upload(*node)) return;
    const auto size = static_cast<std::uint64_t>(node->local.size);
    upload_file version(key, size, node->local.action_id, node->local.gcid);
    enter(files_.insert(std::move(version), upload_state::added), upload_state::added);
}

void upload_queue::remove(upload_file& file) {
    leave(file);
    files_.erase(file);
}

void upload_queue::clear() {
    held_.clear();
    uploaded_first_.clear();
    duplicates_.clear();
    files_.clear();
}

const file_node* upload_queue::find_node(const upload_file& file) const {
    const file_node* const node = tree_.lookup(file.key());
    const bool is_current = node && is_waiting_for_upload(*node) && node->local.action_id == file.action_id &&
                            node->local.gcid == file.gcid;
    return is_current ? node : nullptr;
}

void upload_queue::set_state(upload_file& file, upload_state next) {
    debug_assert(has_what_it_needs(file, next));
    files_.set_state(file, next);
}

void upload_queue::hold(upload_file& file, upload_state reason) {
    file.retries = 0;
    file.held_since = platform::tick();
    held_.push_back({file.key(), file.held_since});
    if (reason == upload_state::held) leave(file);
    files_.set_state(file, reason);
}

void upload_queue::release_held() {
    while (!held_.empty() && platform::tick() - held_.front().since > hold_time) {
        const hold_entry oldest = held_.front();
        held_.pop_front();
        upload_file* const file = find(oldest.key);
        if (file && file->held_since == oldest.since) release(*file);
    }
}

void upload_queue::release_over_quota() {
    for (upload_file* const file : files_.select(files_.all, upload_state::over_quota)) release(*file);
}

void upload_queue::release(upload_file& file) {
    // It is checked again: meanwhile another file may have brought the same content.
    if (file.state() == upload_state::held) enter(file, upload_state::added);
    if (file.state() == upload_state::over_quota) set_state(file, upload_state::queued);
}

std::vector<uploaded_file> upload_queue::finish(upload_file& file) {
    debug_assert(is_uploaded_first(file));
    std::vector<uploaded_file> finished;
    const auto mark_done = [&](upload_file& each) {
        each.stored = each.size();
        each.end_measurement();
        files_.set_state(each, upload_state::done);
        finished.push_back({each.key(), each.action_id});
    };
    uploaded_first_.erase(file.gcid);
    mark_done(file);
    while (upload_file* const duplicate = take_duplicate(file.gcid))
        find_node(*duplicate) ? mark_done(*duplicate) : remove(*duplicate);
    return finished;
}

void upload_queue::enter(upload_file& file, upload_state unless_duplicate) {
    const bool is_first = uploaded_first_.try_emplace(file.gcid, &file).second;
    if (!is_first) duplicates_.emplace(file.gcid, &file);
    files_.set_state(file, is_first ? unless_duplicate : upload_state::duplicate);
}

void upload_queue::leave(upload_file& file) {
    duplicates_.erase({file.gcid, &file});
    if (!is_uploaded_first(file)) return;
    uploaded_first_.erase(file.gcid);
    if (upload_file* const next = take_duplicate(file.gcid)) enter(*next, upload_state::added);
}

bool upload_queue::is_uploaded_first(const upload_file& file) const {
    const auto first = uploaded_first_.find(file.gcid);
    return first != uploaded_first_.end() && first->second == &file;
}

// Returns false if a file would never arrive, because it is missing in the list that wakes it.
bool upload_queue::wakes_all_that_wait() const {
    using enum upload_state;
    std::unordered_set<const upload_file*> woken;
    for (const hold_entry& entry : held_) {
        const upload_file* const file = files_.find(entry.key);
        if (!file || file->held_since != entry.since) continue;
        if (file->state() == held || file->state() == over_quota) woken.insert(file);
    }
    for (const auto& [gcid, file] : duplicates_)
        if (uploaded_first_.contains(gcid)) woken.insert(file);
    return woken.size() == files_.count(held) + files_.count(over_quota) + files_.count(duplicate);
}

void upload_queue::check_lists() const {
    using enum upload_state;
    debug_assert(wakes_all_that_wait());
    debug_assert(duplicates_.size() == files_.count(duplicate));
    debug_assert(uploaded_first_.size() + duplicates_.size() ==
                 files_.size() - files_.count(held) - files_.count(done));
    debug_assert(std::ranges::all_of(uploaded_first_, has_own_key));
    debug_assert(std::ranges::all_of(duplicates_, has_own_key));
}

upload_file* upload_queue::take_duplicate(std::string_view gcid) {
    const auto found = duplicates_.lower_bound({gcid, nullptr});
    if (found == duplicates_.end() || found->first != gcid) return nullptr;
    upload_file* const file = found->second;
    duplicates_.erase(found);
    return file;
}

} // namespace halvesta
