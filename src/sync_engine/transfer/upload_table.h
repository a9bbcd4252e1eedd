#pragma once

#include "plugin_support/framework_client/frame_thread.h"
#include "sync_engine/state/paths/path_key.h"

#include <algorithm>
#include <array>
#include <concepts>
#include <limits>
#include <numeric>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

namespace halvesta {

// What an upload_table knows of a file. State is an enumeration that ends with `count`.
template <class State>
class queued_transfer {
public:
    using state_type = State;

    queued_transfer(const path_key& key, std::uint64_t size) : key_(key), size_(size) {}

    const path_key& key() const { return key_; }
    std::uint64_t size() const { return size_; } // in bytes
    State state() const { return state_; }

private:
    template <class>
    friend class upload_table;

    path_key key_;
    std::uint64_t size_;
    State state_{};
};

// Owns the files of a transfer queue, and finds them by key, or by state in ascending size. Each call takes
// time for what it returns, not for the whole queue. A file stays where it is in memory until it is erased.
// Frame thread only.
//
// File is derived from queued_transfer.
template <class File>
class upload_table {
public:
    using state = typename File::state_type;
    static constexpr std::size_t all = std::numeric_limits<std::size_t>::max();

    std::size_t size() const { return files_.size(); }
    bool empty() const { return files_.empty(); }
    // Returns the size of all files together, in bytes, or of those in a state.
    std::uint64_t total_size() const {
        return std::accumulate(sizes_.begin(), sizes_.end(), std::uint64_t());
    }
    std::uint64_t total_size(state wanted) const { return sizes_[static_cast<std::size_t>(wanted)]; }

    // Returns null for an unknown key.
    File* find(const path_key& key) { return const_cast<File*>(std::as_const(*this).find(key)); }
    const File* find(const path_key& key) const {
        vorhelm_assert(plugin_support::in_frame_thread());
        const auto found = files_.find(key);
        return found == files_.end() ? nullptr : &found->second;
    }

    // Adds a file, whose key must be new.
    File& insert(File file, state initial) {
        const path_key key = file.key();
        const auto [place, is_new] = files_.try_emplace(key, std::move(file));
        vorhelm_assert(is_new);
        File& added = place->second;
        size_in(initial) += added.size();
        added.state_ = initial;
        in_state(initial).emplace(added.size(), &added);
        return added;
    }
    void erase(File& file) {
        size_in(file.state()) -= file.size();
        in_state(file.state()).erase({file.size(), &file});
        files_.erase(path_key(file.key())); // a copy, since the argument must outlive the file
    }
    void clear() {
        vorhelm_assert(plugin_support::in_frame_thread());
        *this = {};
    }

    void set_state(File& file, state next) {
        auto node = in_state(file.state()).extract({file.size(), &file});
        size_in(file.state()) -= file.size();
        size_in(next) += file.size();
        file.state_ = next;
        in_state(next).insert(std::move(node));
    }

    // Calls visit(file) for each file, in no particular order.
    template <std::invocable<const File&> Visit>
    void for_each(Visit visit) const {
        for (const auto& [key, file] : files_) visit(file);
    }

    std::size_t count(state wanted) const { return in_state(wanted).size(); }
    template <class... States>
    bool any(States... wanted) const {
        return (... || !in_state(wanted).empty());
    }

    // Returns the smallest files in any of these states, up to `limit`, in ascending size.
    template <class... States>
    std::vector<File*> select(std::size_t limit, States... wanted) const {
        std::vector<entry> found;
        const auto append = [&](const std::set<entry>& files) {
            std::ranges::copy_n(files.begin(), std::min(limit, files.size()), std::back_inserter(found));
        };
        (..., append(in_state(wanted)));
        if constexpr (sizeof...(wanted) > 1) std::ranges::sort(found);
        std::vector<File*> selected;
        for (const auto& [size, file] : found) {
            if (selected.size() == limit) break;
            selected.push_back(file);
        }
        return selected;
    }

private:
    using entry = std::pair<std::uint64_t, File*>; // with its size

    std::set<entry>& in_state(state wanted) {
        vorhelm_assert(plugin_support::in_frame_thread());
        return by_state_[static_cast<std::size_t>(wanted)];
    }
    const std::set<entry>& in_state(state wanted) const {
        vorhelm_assert(plugin_support::in_frame_thread());
        return by_state_[static_cast<std::size_t>(wanted)];
    }

    std::uint64_t& size_in(state wanted) { return sizes_[static_cast<std::size_t>(wanted)]; }

    std::unordered_map<path_key, File, path_key::hash> files_;
    std::array<std::set<entry>, static_cast<std::size_t>(state::count)> by_state_;
    std::array<std::uint64_t, static_cast<std::size_t>(state::count)> sizes_{};
};

} // namespace halvesta
