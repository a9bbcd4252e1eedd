// Raw memory from the process's pool, for buffers that no container owns.
#pragma once

#include "mempool/mempool.h"

namespace halvesta {

inline void* pool_alloc(std::size_t size) { // returns null if memory has run out
    return block_alloc(size);
}
inline void pool_free(void* block) {
    block_free(block);
}

} // namespace halvesta
