// The allocation operators of the whole process. The C++ library's nothrow forms call these.
//
// Sanitizer builds keep the sanitizer's heap, which detects more errors than ours.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

#include "mempool/process_pool.h"

#include <new>

namespace {

// The pack holds one alignment or none, which selects the pool's overload. For 24 bytes aligned to
// 64, the pool takes a 64-byte block, as blocks are aligned to their size.
template <class... Alignment>
void* allocate(std::size_t size, Alignment... alignment) {
    for (;;) {
        void* block = yemmet::process_pool.allocate(size, static_cast<std::size_t>(alignment)...);
        if (block != nullptr) return block;
        // Read again on each round, because a handler may install another or remove itself. The
        // loop ends when a retry succeeds, a handler throws or none is left.
        const std::new_handler handler = std::get_new_handler();
        if (handler == nullptr) throw std::bad_alloc();
        handler();
    }
}

// The pool tells by address whether a block is its own or the C heap's, so the operators can
// ignore size and alignment. Null lies outside the pool and reaches std::free, which ignores it.
void release(void* block) {
    yemmet::process_pool.free(block);
}

} // namespace

void* operator new(std::size_t size) {
    return allocate(size);
}
void* operator new[](std::size_t size) {
    return allocate(size);
}
void* operator new(std::size_t size, std::align_val_t alignment) {
    return allocate(size, alignment);
}
void* operator new[](std::size_t size, std::align_val_t alignment) {
    return allocate(size, alignment);
}

void operator delete(void* block) noexcept {
    release(block);
}
void operator delete[](void* block) noexcept {
    release(block);
}
void operator delete(void* block, std::size_t) noexcept {
    release(block);
}
void operator delete[](void* block, std::size_t) noexcept {
    release(block);
}
void operator delete(void* block, std::align_val_t) noexcept {
    release(block);
}
void operator delete[](void* block, std::align_val_t) noexcept {
    release(block);
}
void operator delete(void* block, std::size_t, std::align_val_t) noexcept {
    release(block);
}
void operator delete[](void* block, std::size_t, std::align_val_t) noexcept {
    release(block);
}

#endif
