/*
 * Defines the one pool of the process and the exported C functions, which forward to it or to a
 * slip pool built on it. Fork handlers hold the locks of both while the process is copied.
 */
#include "mempool/mempool.h"

#include "mempool/assertion.h"
#include "mempool/process_pool.h"
#include "mempool/slip_pool.h"

#include <algorithm>
#include <pthread.h>

namespace yemmet {

constinit memory_pool process_pool;

namespace {

constinit slip_pool slips{process_pool};

// The slip pool's lock is never taken while a class is locked.
[[gnu::constructor]] void register_fork_handlers() {
    // Runs in the parent and in the child, since each has its own copy of the taken locks.
    const auto unlock = [] {
        process_pool.unlock();
        slips.lock().unlock();
    };
    // Otherwise a lock held by another thread during the fork would stay taken in the child, which
    // lacks that thread.
    pthread_atfork(
        [] {
            slips.lock().lock();
            process_pool.lock();
        },
        unlock, unlock);
}

} // namespace
} // namespace yemmet

void* block_alloc(std::size_t size) {
    return yemmet::process_pool.allocate(size);
}

void block_free(void* block) {
    yemmet::process_pool.free(block);
}

void* slip_alloc() {
    return yemmet::slips.allocate();
}

void slip_free(void* slip) {
    yemmet::slips.free(slip);
}

std::size_t slip_size() {
    return yemmet::slip_pool::slip_size;
}

std::size_t block_size(void*) {
    yemmet::fail(POOL_FAILURE("(\"memory_size calls not debug\", false)", __LINE__));
}

void mm_clear() {}

void mm_debugger(std::uint32_t slip_statistics[9], std::uint32_t block_statistics[8], void*,
                 std::uint32_t* count) {
    std::fill_n(slip_statistics, 9, 0);
    std::fill_n(block_statistics, 8, 0);
    *count = 0;
}
