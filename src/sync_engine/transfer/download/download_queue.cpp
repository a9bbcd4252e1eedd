#include "sync_engine/transfer/download/download_queue.h"

#include <unordered_set>

namespace halvesta {
namespace {

bool has_what_it_needs(const download_item& item, download_state next) {
    switch (next) {
    case download_state::queued: return true;
    case download_state::downloading: return item.task != nullptr;
    case download_state::preparing: return item.preparation != nullptr;
    case download_state::ready: return item.spare.has_value();
    case download_state::installed: return item.entry.has_value();
    default: return false; // a list that wakes it, which other functions of the queue see to
    }
}

} // namespace

download_item* download_queue::find_fetcher(const std::string& gcid) {
    const auto found = contents_.find(gcid);
    return found == contents_.end() ? nullptr : items_.find(found->second.fetcher);
}

void download_queue::remove(download_item& item) {
    end_fetch(item);
    items_.erase(item);
}

void download_queue::clear() {
    held_.clear();
    downloads_again_.clear();
    contents_.clear();
    items_.clear();
}

const file_node* download_queue::find_node(const download_item& item) const {
    const file_node* const node = tree_.lookup(item.key());
    return node && item.is_version_of(*node) ? node : nullptr;
}

void download_queue::set_state(download_item& item, download_state next) {
    debug_assert(has_what_it_needs(item, next));
    items_.set_state(item, next);
}

void download_queue::hold(download_item& item, download_state reason) {
    items_.set_state(item, reason);
    held_.push_back({item.key(), period_});
}

void download_queue::begin_period() {
    debug_assert(wakes_all_that_wait());
    ++period_;
}

// Returns false if an item would never arrive, because it is missing in the list that wakes it.
bool download_queue::wakes_all_that_wait() const {
    using enum download_state;
    std::unordered_set<const download_item*> woken;
    const auto note = [&](const path_key& key, auto... waiting) {
        const download_item* const item = items_.find(key);
        if (item && (... || (item->state() == waiting))) woken.insert(item);
    };
    for (const held_item& held : held_) note(held.key, failed, local_change);
    for (const path_key& key : downloads_again_) note(key, remote_again);
    for (const auto& [gcid, content] : contents_) {
        if (content.duplicates.empty()) continue;
        const download_item* const fetcher = items_.find(content.fetcher);
        if (!fetcher || fetcher->gcid != gcid) continue;
        for (const path_key& key : content.duplicates) note(key, duplicate);
    }
    return woken.size() == items_.count(failed) + items_.count(local_change) + items_.count(remote_again) +
                               items_.count(duplicate);
}

std::vector<download_item*> download_queue::take_next(std::size_t limit) {
    std::vector<download_item*> next = items_.select(limit, download_state::queued);
    while (next.size() < limit && !held_.empty() && held_.front().period != period_) {
        download_item* const item = items_.find(held_.front().key);
        held_.pop_front();
        if (!item) continue;
        if (item->state() != download_state::failed && item->state() != download_state::local_change)
            continue;
        items_.set_state(*item, download_state::queued);
        next.push_back(item);
    }
    return next;
}

bool download_queue::begin_fetch(download_item& item) {
    vorhelm_assert(plugin_support::in_frame_thread());
    const auto [found, is_new] = contents_.try_emplace(item.gcid, content{item.key(), {}});
    if (found->second.fetcher == item.key()) return true;
    found->second.duplicates.push_back(item.key());
    items_.set_state(item, download_state::duplicate);
    return false;
}

void download_queue::end_fetch(const download_item& item) {
    vorhelm_assert(plugin_support::in_frame_thread());
    const auto found = contents_.find(item.gcid);
    if (found == contents_.end() || found->second.fetcher != item.key()) return;
    const std::vector<path_key> duplicates = std::move(found->second.duplicates);
    contents_.erase(found);
    release(duplicates, item.gcid);
}

void download_queue::release_duplicates(const download_item& item) {
    const auto found = contents_.find(item.gcid);
    if (found != contents_.end()) release(std::exchange(found->second.duplicates, {}), item.gcid);
}

void download_queue::release(const std::vector<path_key>& duplicates, const std::string& gcid) {
    for (const path_key& key : duplicates) {
        download_item* const item = items_.find(key);
        if (item && item->state() == download_state::duplicate && item->gcid == gcid)
            items_.set_state(*item, download_state::queued);
    }
}

void download_queue::add_download(download_item& item) {
    const bool is_again = item.failures > 0;
    items_.set_state(item, is_again ? download_state::remote_again : download_state::remote);
    if (is_again) downloads_again_.push_back(item.key());
}

download_item* download_queue::next_download() {
    const std::vector<download_item*> smallest = items_.select(1, download_state::remote);
    if (!smallest.empty()) return smallest.front();
    while (!downloads_again_.empty()) {
        download_item* const item = items_.find(downloads_again_.front());
        downloads_again_.pop_front();
        if (item && item->state() == download_state::remote_again) return item;
    }
    return nullptr;
}

} // namespace halvesta
