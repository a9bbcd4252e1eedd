#pragma once

#include <cstdint>

namespace ferrant {

// How much a download fetches before it has a folder. No block reaches beyond it.
inline constexpr std::uint64_t first_part_length = 16 << 20;

// What a download without a folder holds in the disk cache. It cannot leave that, and other downloads need
// the cache too, so all such downloads together are limited. Frame thread only.
class folderless_bytes {
public:
    ~folderless_bytes() { set(0); }

    void set(std::uint64_t bytes) {
        total_ += bytes - bytes_;
        bytes_ = bytes;
    }
    // Returns true if this download may take more: it leaves as much as it has to later ones, which need
    // something too.
    bool may_grow() const { return bytes_ + total_ <= max_total; }

private:
    static constexpr std::uint64_t max_total = 64 << 20; // of the 100 MiB that the cache usually has

    static inline std::uint64_t total_ = 0; // of all these downloads
    std::uint64_t bytes_ = 0;
};

} // namespace ferrant
