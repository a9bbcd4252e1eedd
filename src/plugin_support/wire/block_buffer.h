#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>

namespace plugin_support {

// Bytes to read piece by piece, in a block of fixed size.
class block_buffer {
public:
    explicit block_buffer(std::size_t capacity) : data_(new char[capacity]), capacity_(capacity) {}

    // Replaces the contents, to be read from the start. False, and nothing changes, for more than fits.
    bool assign(const void* bytes, std::size_t length) {
        if (length > capacity_) return false;
        if (length != 0) std::memcpy(data_.get(), bytes, length);
        length_ = length;
        position_ = 0;
        return true;
    }

    bool has_unread() const { return position_ != length_; }

    // Returns how many bytes it copied: fewer than asked for at the end.
    std::size_t read(void* to, std::size_t length) {
        length = std::min(length, length_ - position_);
        if (length != 0) std::memcpy(to, data_.get() + position_, length);
        position_ += length;
        return length;
    }

private:
    std::unique_ptr<char[]> data_;
    std::size_t capacity_;
    std::size_t position_ = 0;
    std::size_t length_ = 0;
};

} // namespace plugin_support
