#include <sys/resource.h>

namespace platform {
namespace {

// Raises the soft limit on descriptors, which many sockets soon reach and which only protects select().
[[gnu::constructor]] void raise_descriptor_limit() {
    rlimit limit;
    if (::getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
    limit.rlim_cur = limit.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &limit); // on failure the old limit stays
}

} // namespace
} // namespace platform
