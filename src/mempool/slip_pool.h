#pragma once

#include "mempool/memory_pool.h"

namespace yemmet {

// Allocates single pages: from the memory pool's class of that size and, when that is exhausted, from slabs
// of 512 pages. A slab is returned to the system when its last slip is freed.
class slip_pool {
public:
    static constexpr std::size_t slip_size = 4096;

    constexpr explicit slip_pool(memory_pool& blocks) : blocks_(blocks) {}

    // Allocates a slip. Returns null if memory has run out.
    void* allocate() {
        void* slip = blocks_.take(slip_size);
        return slip != nullptr ? slip : take();
    }

    void free(void* slip) {
        pool_assert(reinterpret_cast<std::uintptr_t>(slip) % slip_size == 0);
        if (blocks_.owns(slip))
            blocks_.put(slip);
        else
            put(slip);
    }

    quick_lock& lock() { return lock_; }

private:
    static constexpr std::size_t slips_per_slab = 512;
    static constexpr std::size_t slab_size = slips_per_slab * slip_size;
    static_assert(slab_size == reservation_alignment, "a slip's address tells its slab");

    // A slab's header, stored in an extra page after its slips.
    struct slab {
        free_list free;
        std::bitset<slips_per_slab> is_free; // by slip: whether it is in the list
        std::size_t in_use = 0;
        std::size_t touched = 0; // slips that were allocated at least once
        slab* next = nullptr;
        slab* previous = nullptr;
    };

    static std::size_t index_in_slab(const void* slip) {
        return reinterpret_cast<std::uintptr_t>(slip) % slab_size / slip_size;
    }

    void* take() {
        const std::lock_guard guard(lock_);
        slab* from = partial_slabs_.first();
        if (from == nullptr && (from = add_slab()) == nullptr) return nullptr;
        if (++from->in_use == slips_per_slab) partial_slabs_.remove(*from);
        if (from->free.empty())
            return reinterpret_cast<char*>(from) - slab_size + from->touched++ * slip_size;
        void* slip = from->free.pop();
        from->is_free[index_in_slab(slip)] = false;
        return slip;
    }

    void put(void* slip) {
        const std::lock_guard guard(lock_);
        char* start = static_cast<char*>(slip) - reinterpret_cast<std::uintptr_t>(slip) % slab_size;
        slab& owner = *reinterpret_cast<slab*>(start + slab_size);
        const std::size_t index = index_in_slab(slip);
        pool_assert(!owner.is_free[index]);
        owner.is_free[index] = true;
        if (owner.in_use == slips_per_slab) partial_slabs_.push(owner);
        owner.free.push(slip);
        if (--owner.in_use != 0) return;
        partial_slabs_.remove(owner);
        release_pages(start, slab_size + slip_size);
    }

    slab* add_slab() {
        char* start = reserve_pages(slab_size + slip_size);
        if (start == nullptr) return nullptr;
        if (!commit_pages(start, slab_size + slip_size)) {
            release_pages(start, slab_size + slip_size);
            return nullptr;
        }
        slab* added = new (start + slab_size) slab;
        partial_slabs_.push(*added);
        return added;
    }

    memory_pool& blocks_;
    quick_lock lock_;
    intrusive_list<slab> partial_slabs_;
};

} // namespace yemmet
