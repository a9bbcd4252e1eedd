// Ids of what the operating system keeps for us.
#pragma once

#include <cstdint>
#include <utility>

namespace platform {

// The id of an event, thread, timer, file or socket. An id is never handed out again: one that stays behind
// in a queue, a map or a timer after its object was closed finds nothing, and never somebody else's object.
enum class handle : std::intptr_t { none = 0 };

// Takes the id back. The object itself goes when nothing that waits on it or runs on it needs it any more.
// False, with invalid_handle as the last error, when there is no such object.
bool close(handle id);

// Closes its handle at the end of its life.
class unique_handle {
public:
    unique_handle() = default;
    explicit unique_handle(handle id) : id_(id) {}
    unique_handle(unique_handle&& other) noexcept : id_(other.release()) {}
    unique_handle& operator=(unique_handle&& other) noexcept {
        reset(other.release());
        return *this;
    }
    ~unique_handle() { reset(); }

    handle get() const { return id_; }
    explicit operator bool() const { return id_ != handle::none; }
    handle release() { return std::exchange(id_, handle::none); }
    void reset(handle id = handle::none) {
        if (const handle old = std::exchange(id_, id); old != handle::none && old != id) close(old);
    }

private:
    handle id_ = handle::none;
};

} // namespace platform
