#include <sys/resource.h>

namespace platform {
namespace {

// A system of many sockets soon meets the soft limit, which is there for programs that still use select().
[[gnu::constructor]] void raise_descriptor_limit() {
    rlimit limit;
    if (::getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
    limit.rlim_cur = limit.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &limit); // else the old limit serves
}

} // namespace
} // namespace platform
