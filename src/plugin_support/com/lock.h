// The mutex for objects shared between threads. It is recursive because callbacks may run under it.
#pragma once

#include <mutex>

namespace plugin_support {

using mutex = std::recursive_mutex;
using scoped_lock = std::lock_guard<mutex>;

} // namespace plugin_support
