// The pool's assertions. They are always on: a block that is freed twice would hold the bytes of two files.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string_view>

// Crash reports are searched for this exact text, including its mistakes and the file's name.
#define TEXT_OF(line) #line
#define POOL_FAILURE(expression, line) expression " NOT TURE, FILE: " __FILE__ ", LINE: " TEXT_OF(line)
#define pool_assert(expression) ((expression) ? void() : ::yemmet::fail(POOL_FAILURE(#expression, __LINE__)))

// Weak, because the pool is below the platform library, which may not be loaded.
namespace platform {
[[gnu::weak, noreturn]] void fail(std::string_view text);
}

namespace yemmet {

// Needs neither the heap nor a lock.
[[noreturn, gnu::cold, gnu::noinline]] inline void fail(const char* text) {
    if (platform::fail != nullptr) platform::fail(text);
    std::fprintf(stderr, "%s\n", text);
    std::abort();
}

} // namespace yemmet
