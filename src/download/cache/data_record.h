#pragma once

#include "download/cache/page.h"

#include <array>
#include <list>

namespace brundle {

// What can be done with a cached page now. Its unit derives this from the page's flags and its own state.
enum class page_state {
    blocked,    // dirty, but it waits for a file, for its rest ranges or for its previous write
    partial,    // dirty and only partly valid: more data will probably come
    ready,      // dirty and wholly valid: the next flush takes it
    due,        // dirty, and a force flush has asked for it
    kept,       // clean, but pinned, under a transfer, or fetched for a reader that has not taken it
    releasable, // clean, and dropped when memory is short
};

// One cached page.
struct data_record {
    data_record(unit_id unit, page_index index, shared_page memory)
        : unit(unit), index(index), memory(std::move(memory)) {}

    page_state state() const { return state_; }

    const unit_id unit;
    const page_index index;
    shared_page memory;
    std::uint32_t tick = 0; // of its last completed read or write
    bool dirty = false;     // it holds data that no write has taken yet
    bool flush_due = false; // dirty, and to be written as soon as possible
    bool writing = false;
    bool consumed = false; // a reader has copied up to its end
    bool on_disk = false;  // it was not fetched for a reader, and the file has had its contents

private:
    friend class data_record_repository;
    page_state state_ = page_state::kept; // names the list that it is in
};

// Owns the pages of all units, in one list for each state, oldest first. The lengths of these lists are the
// cache's only page counts, so no count can drift.
class data_record_repository {
public:
    using handle = std::list<data_record>::iterator;

    data_record_repository() = default;
    data_record_repository(const data_record_repository&) = delete;
    data_record_repository& operator=(const data_record_repository&) = delete;
    // The units are gone by now. A page that one of them had lost would have filled the cache for ever.
    ~data_record_repository() { debug_assert(std::ranges::all_of(lists_, std::ranges::empty)); }

    handle create(unit_id unit, page_index index, shared_page memory) {
        std::list<data_record>& kept = list_of(page_state::kept);
        return kept.emplace(kept.end(), unit, index, std::move(memory));
    }
    void destroy(handle page) { list_of(page->state()).erase(page); }

    void set_state(handle page, page_state state) {
        if (page->state() == state) return;
        list_of(state).splice(list_of(state).end(), list_of(page->state()), page);
        page->state_ = state;
    }

    const std::list<data_record>& pages(page_state state) const {
        return lists_[static_cast<std::size_t>(state)];
    }
    std::size_t count(page_state state) const { return pages(state).size(); }
    std::size_t dirty_pages() const {
        using enum page_state;
        return count(blocked) + count(partial) + count(ready) + count(due);
    }

private:
    std::list<data_record>& list_of(page_state state) { return lists_[static_cast<std::size_t>(state)]; }

    std::array<std::list<data_record>, static_cast<std::size_t>(page_state::releasable) + 1> lists_;
};

} // namespace brundle
