// Handles to operating system objects.
#pragma once

#include <cstdint>
#include <utility>

namespace platform {

// The id of an event, thread, file, socket, library, window and so on. Ids are never reused, so a stale one
// left in a queue, map or timer is simply invalid and never refers to another object.
enum class handle : std::intptr_t { none = 0 };

// Closes the handle. The object itself is destroyed once no wait or request uses it. Returns false, with
// invalid_handle, if there is no such object.
bool close(handle id);

// Owns a handle and closes it on destruction.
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
