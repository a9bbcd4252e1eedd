#pragma once

#include "sync_engine/state/tree/file_tree.h"
#include "sync_engine/transfer/download/download_item.h"

#include <deque>

namespace halvesta {

// The versions to bring into the sync folder, and how their states follow each other.
//
// Of the items with the same content only one fetches it. The others are duplicates until its spare file is
// there, which they can copy, or until it is removed. Items that have failed go behind all others. A version
// may be outdated: whoever works on an item asks for its node first, and removes the item if it has none.
class download_queue {
public:
    explicit download_queue(const file_tree& tree) : tree_(tree) {}

    const upload_table<download_item>& items() const { return items_; }
    download_item* find(const path_key& key) { return items_.find(key); }
    // Returns the item that fetches this content or has its spare file, or null.
    download_item* find_fetcher(const std::string& gcid);

    // Queues the service's version of a path, which must not be queued yet.
    void add(const file_node& node) { items_.insert(download_item(node), download_state::queued); }
    void remove(download_item& item);
    void clear();

    // Returns the item's node, or null if that no longer describes the version.
    const file_node* find_node(const download_item& item) const;

    // Sets `queued`, or a state in which the item has all that its next step needs.
    void set_state(download_item& item, download_state next);
    // Sets one of the states `failed` and `local_change`. The item is examined again in the next period.
    void hold(download_item& item, download_state reason);
    void begin_period();
    // Returns up to `limit` items that are to be examined: the smallest ones, then those held.
    std::vector<download_item*> take_next(std::size_t limit);

    // Lets the item fetch its content. Returns false if another one does so, and makes it a duplicate.
    bool begin_fetch(download_item& item);
    // Lets another item fetch the content.
    void end_fetch(const download_item& item);
    // Has the duplicates of an item examined again: the content is here.
    void release_duplicates(const download_item& item);

    // Queues an item for its download.
    void add_download(download_item& item);
    // Returns the item to download next, or null.
    download_item* next_download();

private:
    struct held_item {
        path_key key;
        std::uint64_t period;
    };
    struct content {
        path_key fetcher;
        std::vector<path_key> duplicates; // some may have other contents by now
    };

    void release(const std::vector<path_key>& duplicates, const std::string& gcid);
    bool wakes_all_that_wait() const;

    const file_tree& tree_;
    upload_table<download_item> items_;
    std::unordered_map<std::string, content> contents_; // by content id
    // The oldest first. An entry is void if its item has another state by now.
    std::deque<held_item> held_;
    std::deque<path_key> downloads_again_;
    std::uint64_t period_ = 0;
};

} // namespace halvesta
