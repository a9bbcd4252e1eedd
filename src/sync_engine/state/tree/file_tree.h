#pragma once

#include "platform/threads/wait.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/state/tree/file_node.h"

#include <atomic>
#include <concepts>
#include <mutex>
#include <unordered_map>

namespace halvesta {

// A mutex that knows which thread has locked it.
class owned_mutex {
public:
    void lock() {
        mutex_.lock();
        owner_ = platform::current_thread_id();
    }
    void unlock() {
        owner_ = 0;
        mutex_.unlock();
    }
    bool is_locked_here() const { return owner_ == platform::current_thread_id(); }

private:
    std::mutex mutex_;
    std::atomic<std::uint32_t> owner_ = 0;
};

// The nodes of all known paths, as a tree. Nodes stay where they are in memory until they are removed. The
// root always exists, and every node's parents do. Each path begins with its parent's, in the same case: the
// disk may have another folder whose name differs only in that.
//
// Only the frame thread changes the tree, and while it does it holds lock(). Other threads read the tree
// while they hold lock(), and keep no reference to a node.
class file_tree {
public:
    using guard = std::unique_lock<owned_mutex>;

    file_tree() { add_root(); }

    guard lock() const { return guard(lock_); }

    const file_node& root() const { return *root_; }
    // Returns null for an unknown path. A node that may be changed is only found under the lock.
    const file_node* find(const path_key& key) const;
    file_node* find(const path_key& key);
    // Does the same for a path that should be known, and counts an unknown one for the statistics. Frame
    // thread only.
    const file_node* lookup(const path_key& key) const;
    file_node* lookup(const path_key& key);
    std::size_t size() const { return nodes_.size(); }

    // Returns null for the root.
    const file_node* parent_of(const file_node& node) const { return entry_of(node).parent; }
    bool has_children(const file_node& node) const { return entry_of(node).first_child != nullptr; }
    // Calls visit(child) for each child, in no particular order.
    template <std::invocable<const file_node&> Visit>
    void for_each_child(const file_node& node, Visit visit) const {
        for (const entry* child = entry_of(node).first_child; child; child = child->next) visit(*child);
    }
    // Returns the keys of all nodes below this one, each after those below it.
    std::vector<path_key> collect_subtree(const file_node& node) const;

    // Returns the node, which is created, with missing parents, if the path is new.
    file_node& find_or_create(std::u16string_view path);
    // Removes an empty node without children, and each parent that was there only for it. Leaves any other
    // alone.
    void prune(const path_key& key);
    // Removes everything but the root.
    void clear();

private:
    // A node and its place among its siblings.
    struct entry : file_node {
        entry* parent = nullptr;
        entry* first_child = nullptr;
        entry* next = nullptr;
        entry* previous = nullptr;
    };

    bool holds(const file_node& node) const { return find(node.key) == &node; }
    const entry& entry_of(const file_node& node) const {
        debug_assert(holds(node));
        return static_cast<const entry&>(node);
    }
    void add_root();
    static void link(entry& child, entry& parent);
    static void unlink(entry& child);
    void append_subtree(const entry& top, std::vector<path_key>& keys) const;

    mutable owned_mutex lock_;
    std::unordered_map<path_key, entry, path_key::hash> nodes_;
    entry* root_ = nullptr;
};

} // namespace halvesta
