#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>

namespace plugin_support {

// A fixed-capacity buffer that is filled at once and read sequentially. Nothing in the program uses it: it
// reads received bytes with byte_stream.
class block_buffer {
public:
    explicit block_buffer(std::size_t capacity) : data_(new char[capacity]), capacity_(capacity) {}

    // Replaces the contents and rewinds. Returns false, changing nothing, if they exceed the capacity.
    bool assign(const void* bytes, std::size_t length) {
        if (length > capacity_) return false;
        if (length != 0) std::memcpy(data_.get(), bytes, length);
        length_ = length;
        position_ = 0;
        return true;
    }

    bool has_unread() const { return position_ != length_; }

    // Copies the next bytes and returns their number, which is less than `length` at the end.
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
