// The exported API of the process-wide memory pool.
//
// Memory allocated in one library may be freed in another. `new` also allocates from here, except under the
// sanitizers, so free a block with the counterpart of the call that allocated it. Slips are single pages for
// file and socket buffers. Any thread may call these functions at any time, even before the process's first
// constructor and after its last destructor.
#pragma once

#include <cstddef>
#include <cstdint>

#define YEMMET_EXPORT [[gnu::visibility("default")]]

extern "C" {

// Allocates a block aligned to at least 16 bytes. Returns null if memory has run out.
YEMMET_EXPORT void* block_alloc(std::size_t size);
YEMMET_EXPORT void block_free(void* block);

// Allocates a slip of `slip_size()` bytes, aligned to its size. Returns null if memory has run out.
YEMMET_EXPORT void* slip_alloc();
YEMMET_EXPORT void slip_free(void* slip);
YEMMET_EXPORT std::size_t slip_size();

// Debugging hooks. The requested size of a block is not recorded, so `block_size` fails an assertion;
// `mm_clear` has nothing to clear, and `mm_debugger` fills both records and the count with zeros.
YEMMET_EXPORT std::size_t block_size(void* block);
YEMMET_EXPORT void mm_clear();
YEMMET_EXPORT void mm_debugger(std::uint32_t slip_statistics[9], std::uint32_t block_statistics[8],
                               void* reserved, std::uint32_t* count);
}
