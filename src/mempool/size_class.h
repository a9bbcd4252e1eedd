// The two kinds of size class. Each allocates blocks of one size from its own region of address space, whose
// start it gets from `region()` (null on failure) when it first needs memory. take() returns null if the
// region is used up or memory has run out.
#pragma once

#include "mempool/assertion.h"
#include "mempool/free_list.h"
#include "mempool/pages.h"
#include "mempool/quick_lock.h"

#include <array>
#include <bit>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <utility>

namespace yemmet {

struct class_layout {
    std::uint32_t block;  // bytes of a block: a power of two
    std::uint32_t unit;   // bytes that the class grows by: a power of two
    std::uint32_t region; // bytes of the class's region
};

// The size class for small blocks: committed memory is never returned to the system.
class alignas(64) plain_class {
public:
    constexpr explicit plain_class(class_layout layout) : layout_(layout) {}

    template <class Region>
    void* take(Region region) {
        const std::lock_guard guard(lock_);
        if (!free_.empty()) return free_.pop();
        if (fresh_ == fresh_end_ && !grow(region())) return nullptr;
        return std::exchange(fresh_, fresh_ + layout_.block);
    }

    void put(void* block) {
        const std::lock_guard guard(lock_);
        free_.push(block);
    }

    quick_lock& lock() { return lock_; }

private:
    [[gnu::noinline]] bool grow(char* region) {
        if (region == nullptr || committed_ == layout_.region) return false;
        if (!commit_pages(region + committed_, layout_.unit)) return false;
        fresh_ = region + committed_;
        fresh_end_ = fresh_ + layout_.unit;
        committed_ += layout_.unit;
        return true;
    }

    quick_lock lock_;
    free_list free_;
    char* fresh_ = nullptr; // committed and never allocated, up to fresh_end_
    char* fresh_end_ = nullptr;
    std::uint32_t committed_ = 0; // bytes of the region
    const class_layout layout_;
};

// The size class for large blocks: its region consists of chunks. Once all of a chunk's blocks have been
// allocated and freed again, its memory is returned to the system; such chunks are reused first.
class alignas(64) chunked_class {
public:
    constexpr explicit chunked_class(class_layout layout) : layout_(layout) {}

    template <class Region>
    void* take(Region region) {
        const std::lock_guard guard(lock_);
        if (chunk* used = with_free_.first()) {
            void* block = used->free.pop();
            used->is_free[index_in_chunk(block)] = false;
            if (--used->free_count == 0) with_free_.remove(*used);
            return block;
        }
        if (fresh_ == fresh_end_ && !grow(region())) return nullptr;
        return std::exchange(fresh_, fresh_ + layout_.block);
    }

    void put(void* block) {
        chunk* emptied = put_back(block);
        if (emptied == nullptr) return;
        // The chunk is in no list now, so the system call needs no lock.
        discard_pages(start_of(*emptied), layout_.unit);
        const std::lock_guard guard(lock_);
        emptied_.push(*emptied);
    }

    quick_lock& lock() { return lock_; }

private:
    struct chunk {
        free_list free;
        std::bitset<128> is_free; // by block: whether it is in the list; all are set in an emptied chunk
        std::uint32_t free_count = 0;
        chunk* next = nullptr;
        chunk* previous = nullptr;
    };

    char* start_of(const chunk& c) const {
        return region_ + (&c - chunks_.data()) * std::size_t{layout_.unit};
    }

    std::size_t index_in_chunk(const void* block) const {
        const std::size_t offset = static_cast<const char*>(block) - region_;
        return (offset & (layout_.unit - 1)) >> std::countr_zero(layout_.block);
    }

    // Frees the block. Returns its chunk if all of that chunk's blocks are now free, else null.
    chunk* put_back(void* block) {
        const std::lock_guard guard(lock_);
        const std::size_t offset = static_cast<char*>(block) - region_;
        chunk& owner = chunks_[offset >> std::countr_zero(layout_.unit)];
        const std::size_t index = index_in_chunk(block);
        pool_assert(offset % layout_.block == 0 && !owner.is_free[index]);
        owner.is_free[index] = true;
        if (owner.free.empty()) with_free_.push(owner);
        owner.free.push(block);
        if (++owner.free_count != layout_.unit / layout_.block) return nullptr;
        with_free_.remove(owner);
        owner = {};
        owner.is_free.set();
        return &owner;
    }

    [[gnu::noinline]] bool grow(char* region) {
        if (region_ == nullptr) region_ = region; // never written again: `put` reads it without the lock
        if (chunk* again = emptied_.first()) {
            emptied_.remove(*again);
            again->is_free.reset();
            fresh_ = start_of(*again);
        } else {
            if (region_ == nullptr || committed_ == layout_.region) return false;
            if (!commit_pages(region_ + committed_, layout_.unit)) return false;
            fresh_ = region_ + committed_;
            committed_ += layout_.unit;
        }
        fresh_end_ = fresh_ + layout_.unit;
        return true;
    }

    quick_lock lock_;
    intrusive_list<chunk> with_free_; // chunks that have freed blocks
    char* fresh_ = nullptr;           // not allocated since their chunk was committed, up to fresh_end_
    char* fresh_end_ = nullptr;
    char* region_ = nullptr;
    const class_layout layout_;
    std::uint32_t committed_ = 0;   // bytes of the region that were used at least once
    intrusive_list<chunk> emptied_; // chunks whose memory was returned
    std::array<chunk, 192> chunks_;
};

} // namespace yemmet
