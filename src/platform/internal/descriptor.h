// File descriptors. Private to the platform layer.
#pragma once

#include <string>
#include <unistd.h>
#include <utility>

namespace platform {

// Owns a descriptor and closes it on destruction.
class unique_descriptor {
public:
    unique_descriptor() = default;
    explicit unique_descriptor(int descriptor) : descriptor_(descriptor) {}
    unique_descriptor(unique_descriptor&& other) noexcept
        : descriptor_(std::exchange(other.descriptor_, -1)) {}
    unique_descriptor& operator=(unique_descriptor&& other) noexcept {
        std::swap(descriptor_, other.descriptor_);
        return *this;
    }
    ~unique_descriptor() {
        if (descriptor_ >= 0) ::close(descriptor_);
    }

    int get() const { return descriptor_; }
    explicit operator bool() const { return descriptor_ >= 0; }
    int release() { return std::exchange(descriptor_, -1); }

private:
    int descriptor_ = -1;
};

// Returns a path that leads to an open file, whatever its name is by now.
inline std::string link_to(int descriptor) {
    return "/proc/self/fd/" + std::to_string(descriptor);
}

} // namespace platform
