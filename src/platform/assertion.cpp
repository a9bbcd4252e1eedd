#include "platform/assertion.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <string>

namespace platform {
namespace {

std::atomic<crash_filter> installed_filter{nullptr};

} // namespace

crash_filter set_crash_filter(crash_filter filter) {
    return installed_filter.exchange(filter);
}

void fail(std::string_view text) {
    const std::string terminated(text);
    // Taken out first: a filter that fails an assertion itself must not be called again.
    if (const crash_filter filter = installed_filter.exchange(nullptr)) filter(terminated.c_str());
    std::fprintf(stderr, "%s\n", terminated.c_str());
    std::abort();
}

} // namespace platform
