#include "platform/assertion.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>

namespace platform {
namespace {

std::atomic<crash_filter> installed_filter{nullptr};

} // namespace

crash_filter set_crash_filter(crash_filter filter) {
    return installed_filter.exchange(filter);
}

void fail(std::string_view text) {
    // Not on the heap, which may be what is broken or used up.
    char terminated[2048];
    terminated[text.copy(terminated, sizeof terminated - 1)] = '\0';
    // Taken out first: a filter that fails an assertion itself must not be called again.
    if (const crash_filter filter = installed_filter.exchange(nullptr)) filter(terminated);
    std::fprintf(stderr, "%s\n", terminated);
    std::abort();
}

} // namespace platform
