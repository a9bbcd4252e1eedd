// The lock of objects that several threads share. Callbacks may run under it, so it is recursive.
#pragma once

#include <mutex>

namespace plugin_support {

using mutex = std::recursive_mutex;
using scoped_lock = std::lock_guard<mutex>;
using mutex_lock = scoped_lock;

} // namespace plugin_support
