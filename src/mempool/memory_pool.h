#pragma once

#include "mempool/size_class.h"

#include <atomic>
#include <cstdlib>

namespace yemmet {

// Allocates blocks of up to 32 KiB from nine size classes that share one reservation of address space. Every
// block is aligned to the size of its class. Other requests fall back to the C library's heap, and `free`
// distinguishes the two by address.
//
// A pool is constant-initialized and never destroyed: in any process, some code allocates before our
// constructors run and frees after our destructors.
class memory_pool {
public:
    // Allocates a block. Returns null if memory has run out.
    void* allocate(std::size_t size) {
        void* block = take(size);
        return block != nullptr ? block : std::malloc(size);
    }

    // Allocates an aligned block. The alignment must be a power of two.
    void* allocate(std::size_t size, std::size_t alignment) {
        void* block = take(size > alignment ? size : alignment);
        return block != nullptr ? block : std::aligned_alloc(alignment, size);
    }

    void free(void* block) {
        if (owns(block))
            put(block);
        else
            std::free(block);
    }

    // Allocates from the size classes only. Returns null for a size of 0 or over 32 KiB, or if the class is
    // exhausted.
    void* take(std::size_t size) {
        if (size - 1 >= largest) return nullptr;
        const std::size_t index = class_of_width[std::bit_width(size - 1)];
        const auto region = [this, index] { return region_of(index); };
        return index < plain_count ? plain_[index].take(region) : chunked_[index - plain_count].take(region);
    }

    void put(void* block) {
        const std::size_t index = class_of_slice[offset(block) / slice];
        if (index < plain_count)
            plain_[index].put(block);
        else
            chunked_[index - plain_count].put(block);
    }

    bool owns(const void* block) const { return offset(block) < total; }

    // lock() and unlock() keep all other threads out of the pool, so that a fork gives the child a consistent
    // copy.
    void lock() {
        for (plain_class& c : plain_) c.lock().lock();
        for (chunked_class& c : chunked_) c.lock().lock();
    }
    void unlock() {
        for (plain_class& c : plain_) c.lock().unlock();
        for (chunked_class& c : chunked_) c.lock().unlock();
    }

private:
    static constexpr std::uint32_t KiB = 1024, MiB = 1024 * KiB;
    static constexpr std::size_t plain_count = 5, largest = 32 * KiB;
    static constexpr class_layout layouts[] = {
        {32, 16 * KiB, 6 * MiB},        {64, 32 * KiB, 6 * MiB},         {128, 32 * KiB, 4 * MiB},
        {256, 64 * KiB, 4 * MiB},       {512, 64 * KiB, 6 * MiB},        {2 * KiB, 256 * KiB, 48 * MiB},
        {4 * KiB, 512 * KiB, 72 * MiB}, {16 * KiB, 256 * KiB, 12 * MiB}, {32 * KiB, 128 * KiB, 2 * MiB},
    };
    static constexpr std::size_t slice = 2 * MiB; // every region consists of whole slices
    static constexpr std::size_t total = 160 * MiB;

    // Indexed by the bit width of (size - 1).
    static constexpr auto class_of_width = [] {
        std::array<std::uint8_t, 16> table{};
        for (std::size_t width = 0; width < table.size(); ++width)
            while (layouts[table[width]].block < (std::size_t{1} << width)) ++table[width];
        return table;
    }();

    static constexpr auto class_of_slice = [] {
        std::array<std::uint8_t, total / slice> table{};
        std::size_t next = 0;
        for (std::uint8_t index = 0; index < std::size(layouts); ++index)
            for (std::size_t end = next + layouts[index].region / slice; next < end; ++next)
                table[next] = index;
        return table;
    }();

    std::size_t offset(const void* block) const {
        return reinterpret_cast<std::uintptr_t>(block) - start_.load(std::memory_order_relaxed);
    }

    // Returns the start of a class's region, reserving the address space on first use; null if that fails.
    [[gnu::noinline]] char* region_of(std::size_t index) {
        std::uintptr_t start = start_.load(std::memory_order_relaxed);
        if (start == unreserved) {
            char* reserved = reserve_pages(total);
            if (reserved == nullptr) return nullptr;
            if (start_.compare_exchange_strong(start, reinterpret_cast<std::uintptr_t>(reserved)))
                start = reinterpret_cast<std::uintptr_t>(reserved);
            else
                release_pages(reserved, total); // another thread won the race
        }
        for (std::size_t before = 0; before < index; ++before) start += layouts[before].region;
        return reinterpret_cast<char*>(start);
    }

    static constexpr std::uintptr_t unreserved = -total; // no address lies less than `total` above it
    std::atomic<std::uintptr_t> start_ = unreserved;
    std::array<plain_class, plain_count> plain_{plain_class{layouts[0]}, plain_class{layouts[1]},
                                                plain_class{layouts[2]}, plain_class{layouts[3]},
                                                plain_class{layouts[4]}};
    std::array<chunked_class, 4> chunked_{chunked_class{layouts[5]}, chunked_class{layouts[6]},
                                          chunked_class{layouts[7]}, chunked_class{layouts[8]}};
};

} // namespace yemmet
