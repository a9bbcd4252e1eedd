/*
 * Checks where a pool of fixed block sizes places its blocks, when it turns to the heap instead,
 * and when it gives memory back to the system. The tests read this from addresses, from ownership
 * and from the residency of pages, so they depend on the order in which blocks are handed out and
 * freed. The slip pool draws on a memory pool and is tested beyond the point where that pool is
 * full.
 */
#include "mempool/memory_pool.h"

#include "mempool/slip_pool.h"

#include <algorithm>
#include <cstring>
#include <gmock/gmock.h>
#include <random>
#include <sys/resource.h>
#include <thread>
#include <vector>

using yemmet::memory_pool;
using yemmet::slip_pool;

namespace {

std::size_t address(const void* block) {
    return reinterpret_cast<std::uintptr_t>(block);
}

// The state of a page: unmapped, mapped without memory, or resident.
enum class page { absent, empty, resident };
// The start must lie on a page boundary: mincore fails for any other address as it does for an
// unmapped one, and both would read as absent.
page state_of(void* start) {
    unsigned char resident = 0;
    if (mincore(start, 1, &resident) != 0) return page::absent;
    return (resident & 1) != 0 ? page::resident : page::empty;
}

TEST(memory_pool, rounds_sizes_up_to_its_classes) {
    const struct {
        std::size_t size, block;
    } cases[] = {
        {1, 32},      {32, 32},      {33, 64},       {64, 64},       {65, 128},
        {129, 256},   {257, 512},    {512, 512},     {513, 2048},    {2049, 4096},
        {4096, 4096}, {4097, 16384}, {16384, 16384}, {16385, 32768}, {32768, 32768},
    };
    for (const auto& [size, block] : cases) {
        memory_pool pool;
        void* first = pool.allocate(size);
        void* second = pool.allocate(size);
        // In a fresh pool two blocks in a row are neighbours, so their distance is the size of the
        // class: 33 bytes give 64.
        EXPECT_EQ(address(second) - address(first), block) << size;
        EXPECT_EQ(address(first) % block, 0) << size;
        pool.free(second);
        EXPECT_EQ(pool.allocate(size), second) << size;
    }
}

TEST(memory_pool, leaves_other_sizes_to_the_heap) {
    memory_pool pool;
    // The last size becomes 16 if it is cut to 32 bits, and would then wrongly get a small block.
    for (const std::size_t size : {std::size_t{0}, std::size_t{32769}, std::size_t{0x1'0000'0010}}) {
        void* block = pool.allocate(size);
        ASSERT_NE(block, nullptr) << size;
        EXPECT_FALSE(pool.owns(block)) << size;
        pool.free(block);
    }
    pool.free(nullptr);
}

TEST(memory_pool, an_exhausted_class_falls_back_to_the_heap) {
    memory_pool pool;
    std::vector<void*> blocks;
    // These 64 blocks, 2 MiB in all, use up the largest class.
    for (int i = 0; i < 64; ++i) blocks.push_back(pool.allocate(32768));
    EXPECT_THAT(blocks, testing::Each(testing::Truly([&](void* block) { return pool.owns(block); })));
    void* extra = pool.allocate(32768);
    ASSERT_NE(extra, nullptr);
    EXPECT_FALSE(pool.owns(extra));
    void* aligned = pool.allocate(32768, 4096);
    EXPECT_FALSE(pool.owns(aligned));
    EXPECT_EQ(address(aligned) % 4096, 0);
    pool.free(extra);
    pool.free(aligned);
    for (void* block : blocks) pool.free(block);
    EXPECT_TRUE(pool.owns(pool.allocate(32768)));
}

TEST(memory_pool, a_chunk_releases_its_memory_with_its_last_block) {
    memory_pool pool;
    std::vector<void*> blocks;
    // Writing to each block makes its pages resident. The 128 blocks fill one chunk of 256 KiB, so
    // the next block opens another.
    for (int i = 0; i < 128; ++i) blocks.push_back(std::memset(pool.allocate(2048), 1, 2048));
    void* other_chunk = pool.allocate(2048);
    for (int i = 1; i < 128; ++i) pool.free(blocks[i]);
    EXPECT_EQ(state_of(blocks[0]), page::resident);
    pool.free(blocks[0]);
    // Two blocks share a page of 4096 bytes, so only the even ones start on a page boundary, as
    // state_of needs.
    for (int i = 0; i < 128; i += 2) ASSERT_EQ(state_of(blocks[i]), page::empty) << i;

    // Its address space is used again before any new one.
    for (int i = 1; i < 128; ++i) EXPECT_LT(address(pool.allocate(2048)) - address(other_chunk), 128 * 2048);
    // The 127 blocks above filled the rest of the other chunk, so this one comes from the start of
    // the emptied chunk.
    EXPECT_EQ(pool.allocate(2048), blocks[0]);
}

TEST(memory_pool, serves_no_block_that_the_system_has_no_memory_for) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the sanitizer itself cannot do without memory for a moment";
#endif
    for (const auto resource : {RLIMIT_AS, RLIMIT_DATA}) {
        memory_pool pool;
        slip_pool slips(pool);
        rlimit before;
        getrlimit(resource, &before);
        // Only the soft limit drops to one byte. The hard limit stays, as an unprivileged process
        // could not raise it again. The results are checked after the old limit is back, since a
        // failing check needs memory itself.
        const rlimit exhausted{1, before.rlim_max};
        setrlimit(resource, &exhausted);
        void* small = pool.take(100);
        void* large = pool.take(10000);
        void* slip = slips.allocate();
        setrlimit(resource, &before);
        EXPECT_EQ(small, nullptr);
        EXPECT_EQ(large, nullptr);
        EXPECT_EQ(slip, nullptr);

        EXPECT_TRUE(pool.owns(pool.allocate(100)));
        EXPECT_TRUE(pool.owns(pool.allocate(10000)));
        EXPECT_TRUE(pool.owns(slips.allocate()));
    }
}

TEST(memory_pool, threads_free_what_others_allocated) {
    struct header {
        std::size_t size;
        unsigned char mark;
    };
    memory_pool pool;
    std::vector<std::atomic<header*>> shared(500);
    std::atomic<std::ptrdiff_t> damaged = 0;
    const auto put_back = [&](header* block) {
        if (block == nullptr) return;
        const auto* bytes = reinterpret_cast<unsigned char*>(block);
        damaged += std::count_if(bytes + sizeof(header), bytes + block->size,
                                 [block](unsigned char byte) { return byte != block->mark; });
        pool.free(block);
    };
    const auto work = [&](unsigned seed) {
        std::mt19937 random(seed);
        for (int i = 0; i < 10000; ++i) {
            // The header takes 16 bytes and the shift favours small sizes: 16 to 40015 bytes reach
            // every class and also the heap.
            const std::size_t size = sizeof(header) + (random() % 40000 >> random() % 12);
            auto* block = static_cast<header*>(pool.allocate(size));
            std::memset(block, static_cast<int>(seed), size);
            *block = {size, static_cast<unsigned char>(seed)};
            put_back(shared[random() % shared.size()].exchange(block));
        }
    };
    {
        std::vector<std::jthread> threads;
        for (unsigned seed = 1; seed <= 8; ++seed) threads.emplace_back(work, seed);
    }
    for (auto& block : shared) put_back(block);
    EXPECT_EQ(damaged, 0);
}

TEST(slip_pool, goes_on_with_slabs_and_releases_them) {
    memory_pool pool;
    slip_pool slips(pool);
    std::vector<void*> owned, in_slabs;
    for (;;) {
        void* slip = slips.allocate();
        if (!pool.owns(slip)) {
            in_slabs.push_back(slip);
            break;
        }
        owned.push_back(slip);
    }
    // Slips came from the pool until 72 MiB were used; the first one from elsewhere ended the loop
    // and is already in in_slabs.
    EXPECT_EQ(owned.size() * slip_pool::slip_size, 72u << 20);
    while (in_slabs.size() < 2 * 512 + 1) in_slabs.push_back(slips.allocate());
    for (std::size_t i = 0; i < in_slabs.size(); ++i) {
        ASSERT_EQ(address(in_slabs[i]) % 4096, 0);
        std::memset(in_slabs[i], static_cast<int>(i), 4096);
    }
    for (std::size_t i = 0; i < in_slabs.size(); ++i)
        ASSERT_EQ(static_cast<unsigned char*>(in_slabs[i])[4095], i % 256) << "two slips share memory";

    // A slab is kept while one of its slips is allocated, and serves the next request.
    for (int i = 1; i < 512; ++i) slips.free(in_slabs[i]);
    EXPECT_EQ(state_of(in_slabs[0]), page::resident);
    EXPECT_EQ(slips.allocate(), in_slabs[511]);
    slips.free(in_slabs[511]);
    slips.free(in_slabs[0]);
    EXPECT_EQ(state_of(in_slabs[0]), page::absent);
    EXPECT_EQ(state_of(in_slabs[512]), page::resident);

    for (std::size_t i = 512; i < in_slabs.size(); ++i) slips.free(in_slabs[i]);
    for (void* slip : owned) slips.free(slip);
    EXPECT_EQ(state_of(in_slabs[512]), page::absent);
    // Memory of the pool is given back too, but its address range stays mapped, unlike that of a
    // slab.
    EXPECT_EQ(state_of(owned[0]), page::empty);
}

} // namespace
