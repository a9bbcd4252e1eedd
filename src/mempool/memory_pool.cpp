#include "mempool/mempool.h"

#include "mempool/process_pool.h"
#include "mempool/slip_pool.h"
#include "platform/assertion.h"

#include <algorithm>
#include <cstdio>
#include <pthread.h>
#include <string_view>

// Weak, because the pool is below the platform library, which may not be loaded.
namespace platform {
[[gnu::weak]] void fail(std::string_view text);
}

namespace yemmet {

constinit memory_pool process_pool;

namespace {

constinit slip_pool slips{process_pool};

// The slip pool's lock is never taken while a class is locked.
[[gnu::constructor]] void register_fork_handlers() {
    const auto unlock = [] {
        process_pool.unlock();
        slips.lock().unlock();
    };
    pthread_atfork(
        [] {
            slips.lock().lock();
            process_pool.lock();
        },
        unlock, unlock);
}

[[noreturn]] void fail(const char* text) {
    if (platform::fail != nullptr) platform::fail(text);
    std::fprintf(stderr, "%s\n", text);
    std::abort();
}

} // namespace
} // namespace yemmet

// Crash reports are searched for this exact text, including its mistakes and this file's name.
#define TEXT_OF(line) #line
#define POOL_FAILURE(expression, line) expression " NOT TURE, FILE: " __FILE__ ", LINE: " TEXT_OF(line)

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
