#pragma once

#include "download/tasks/content_ids/content_id.h"

#include <string>
#include <vector>

namespace ferrant {

// The bytes of a played file of any length. They are random, depend on the seed alone, and repeat with a
// period that fits no page or block, so that bytes in a wrong place show.
class played_content {
public:
    static constexpr std::uint64_t max_piece = max_block_size;

    explicit played_content(std::uint64_t seed);

    // Returns the bytes from the position on. Up to max_piece of them may be read.
    const char* at(std::uint64_t position) const { return bytes_.data() + position % period; }
    // Returns a copy of a range of any length.
    std::string copy(range r) const;
    // Returns the BCIDs of a file of this size, as a hub would report them.
    std::vector<content_id> bcids(std::uint64_t file_size) const;

private:
    static constexpr std::uint64_t period = 1'000'003;

    std::string bytes_; // one period and the first max_piece bytes that follow
};

} // namespace ferrant
