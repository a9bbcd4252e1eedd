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
    // On the stack, because the heap may be corrupt or exhausted.
    char terminated[2048];
    terminated[text.copy(terminated, sizeof terminated - 1)] = '\0';
    // Uninstall the filter first, so that it is not called again if it fails an assertion itself.
    if (const crash_filter filter = installed_filter.exchange(nullptr)) filter(terminated);
    std::fprintf(stderr, "%s\n", terminated);
    std::abort();
}

} // namespace platform
