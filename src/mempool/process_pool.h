// The one pool of the process.
#pragma once

#include "mempool/memory_pool.h"

namespace yemmet {

extern constinit memory_pool process_pool;

} // namespace yemmet
