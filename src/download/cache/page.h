// Pages: the unit in which the cache holds a file's bytes and transfers them.
#pragma once

#include "mempool/mempool.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/ranges/range_queue.h"

#include <memory>
#include <new>

namespace brundle {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

using unit_id = std::uint32_t;
using page_index = std::uint64_t;

inline const std::uint32_t page_size = static_cast<std::uint32_t>(slip_size());

// The pages that a range touches are those from first_page up to, but without, end_page.
inline page_index first_page(range bytes) {
    return bytes.pos() / page_size;
}
inline page_index end_page(range bytes) {
    debug_assert(bytes.end() != range::open);
    return (bytes.end() + page_size - 1) / page_size;
}

// Returns the bytes of the file that `count` pages cover.
inline range page_bytes(page_index first, std::uint64_t count = 1) {
    return {first * page_size, count * page_size};
}

// Returns the range widened to page boundaries.
inline range whole_pages(range bytes) {
    return page_bytes(first_page(bytes), end_page(bytes) - first_page(bytes));
}

// Returns the parts of a set that lie inside a range.
inline range_queue parts_in(const range_queue& set, range bounds) {
    range_queue parts;
    set.intersect_range_to(bounds, parts);
    return parts;
}

// The memory of one page: a slip of the pool. Its contents are not cleared.
class page_memory {
public:
    page_memory() : slip_(static_cast<char*>(slip_alloc())) {
        if (!slip_) throw std::bad_alloc();
        ++live_pages_;
    }
    page_memory(const page_memory& other) : page_memory() { std::copy_n(other.slip_, page_size, slip_); }
    page_memory& operator=(const page_memory&) = delete;
    ~page_memory() {
        slip_free(slip_);
        --live_pages_;
    }

    char* data() const { return slip_; }
    // Returns the address of the file's byte at `position`, which lies in this page.
    char* at(std::uint64_t position) const { return slip_ + position % page_size; }

    // Returns the number of pages that exist, cached or held by a transfer.
    static std::size_t live_pages() { return live_pages_; }

private:
    static inline std::size_t live_pages_ = 0;
    char* const slip_;
};

// A cached page shares its memory with the write that is under way. Shared memory is never changed.
using shared_page = std::shared_ptr<page_memory>;

} // namespace brundle
