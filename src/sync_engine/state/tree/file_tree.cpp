#include "sync_engine/state/tree/file_tree.h"

#include "plugin_support/framework_client/frame_thread.h"
#include "sync_engine/session/handlers/stat_counters.h"
#include "sync_engine/state/paths/server_path.h"

#include <utility>

namespace halvesta {

void file_tree::clear() {
    debug_assert(lock_.is_locked_here());
    nodes_.clear();
    add_root();
}

void file_tree::add_root() {
    const path_key key = make_path_key(u"/");
    root_ = &nodes_[key];
    root_->key = key;
    root_->path = u"/";
}

const file_node* file_tree::find(const path_key& key) const {
    const auto found = nodes_.find(key);
    return found == nodes_.end() ? nullptr : &found->second;
}

file_node* file_tree::find(const path_key& key) {
    debug_assert(lock_.is_locked_here());
    return const_cast<file_node*>(std::as_const(*this).find(key));
}

const file_node* file_tree::lookup(const path_key& key) const {
    debug_assert(plugin_support::in_frame_thread());
    const file_node* const node = find(key);
    if (!node) count_stat_code(path_without_node);
    return node;
}

file_node* file_tree::lookup(const path_key& key) {
    debug_assert(lock_.is_locked_here());
    return const_cast<file_node*>(std::as_const(*this).lookup(key));
}

file_node& file_tree::find_or_create(std::u16string_view path) {
    vorhelm_assert(path.starts_with(u'/'));
    debug_assert(lock_.is_locked_here());
    const path_key key = make_path_key(path);
    const auto [found, is_new] = nodes_.try_emplace(key);
    entry& node = found->second;
    if (is_new) {
        entry& parent = static_cast<entry&>(find_or_create(parent_path(path)));
        node.key = key;
        node.path = parent.path;
        node.path += path.substr(parent.path.size());
        link(node, parent);
    }
    return node;
}

void file_tree::prune(const path_key& key) {
    debug_assert(lock_.is_locked_here());
    auto found = nodes_.find(key);
    while (found != nodes_.end()) {
        entry& node = found->second;
        if (!node.is_empty() || node.first_child || !node.parent) return;
        entry& parent = *node.parent;
        unlink(node);
        nodes_.erase(found);
        found = nodes_.find(parent.key);
    }
}

void file_tree::link(entry& child, entry& parent) {
    child.parent = &parent;
    child.next = parent.first_child;
    if (child.next) child.next->previous = &child;
    parent.first_child = &child;
}

void file_tree::unlink(entry& child) {
    (child.previous ? child.previous->next : child.parent->first_child) = child.next;
    if (child.next) child.next->previous = child.previous;
}

std::vector<path_key> file_tree::collect_subtree(const file_node& node) const {
    std::vector<path_key> keys;
    append_subtree(entry_of(node), keys);
    return keys;
}

void file_tree::append_subtree(const entry& top, std::vector<path_key>& keys) const {
    for (const entry* child = top.first_child; child; child = child->next) {
        append_subtree(*child, keys);
        keys.push_back(child->key);
    }
}

} // namespace halvesta
