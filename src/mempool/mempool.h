// The memory that the whole process shares, as other libraries call it.
//
// Memory taken in one library may be freed in another. `new` takes its blocks from here too, except under the
// sanitizers, so a block goes back the way it came. Slips are single pages for file and socket buffers. Any
// thread may call any of these functions at any time, also before the first constructor and after the last
// destructor of the process.
#pragma once

#include <cstddef>
#include <cstdint>

#define YEMMET_EXPORT [[gnu::visibility("default")]]

extern "C" {

// Null when the system has no more memory. A block is aligned to 16 bytes at least.
YEMMET_EXPORT void* block_alloc(std::size_t size);
YEMMET_EXPORT void block_free(void* block);

// A slip is `slip_size()` bytes long and aligned to its size. Null when the system has no more memory.
YEMMET_EXPORT void* slip_alloc();
YEMMET_EXPORT void slip_free(void* slip);
YEMMET_EXPORT std::size_t slip_size();

// Debugging hooks. A block does not know the size it was asked for, so `block_size` fails an assertion;
// `mm_clear` has nothing to clear, and `mm_debugger` fills both records and the count with zeros.
YEMMET_EXPORT std::size_t block_size(void* block);
YEMMET_EXPORT void mm_clear();
YEMMET_EXPORT void mm_debugger(std::uint32_t slip_statistics[9], std::uint32_t block_statistics[8],
                               void* reserved, std::uint32_t* count);
}
