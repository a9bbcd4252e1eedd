// Reserving, committing and releasing pages of virtual memory.
#pragma once

#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <sys/mman.h>

namespace yemmet {

// Reserved memory starts at a multiple of this.
constexpr std::size_t reservation_alignment = 2 << 20;

inline void release_pages(char* start, std::size_t size) {
    const int kept = errno; // freeing memory must not overwrite the caller's errno
    munmap(start, size);
    errno = kept;
}

// Reserves address space without committing memory. Returns null on failure.
inline char* reserve_pages(std::size_t size) {
    void* mapped = mmap(nullptr, size + reservation_alignment, PROT_NONE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (mapped == MAP_FAILED) return nullptr;
    char* start = static_cast<char*>(mapped);
    const std::size_t before = -reinterpret_cast<std::uintptr_t>(start) % reservation_alignment;
    if (before != 0) release_pages(start, before);
    release_pages(start + before + size, reservation_alignment - before);
    return start + before;
}

// Makes reserved pages usable. Returns false if memory has run out.
inline bool commit_pages(char* start, std::size_t size) {
    return mprotect(start, size, PROT_READ | PROT_WRITE) == 0;
}

// Returns the memory to the system but keeps the pages usable: they read as zeros when next touched.
inline void discard_pages(char* start, std::size_t size) {
    const int kept = errno;
    madvise(start, size, MADV_DONTNEED); // fails for locked memory, which then stays resident
    errno = kept;
}

} // namespace yemmet
