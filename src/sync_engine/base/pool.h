// Raw memory of the process's pool, for buffers that no container holds.
#pragma once

#include "mempool/mempool.h"

namespace halvesta {

inline void* pool_alloc(std::size_t size) { // null when there is no more memory
    return block_alloc(size);
}
inline void pool_free(void* block) {
    block_free(block);
}

} // namespace halvesta
