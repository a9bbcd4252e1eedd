// Where in a file its sources are thin.
#pragma once

#include "plugin_support/ranges/range_queue.h"

namespace wendle {

using source_sets = std::vector<const plugin_support::range_queue*>; // what each source has

// One block of the file, of the block size or, at the file's end, less.
struct block_density {
    plugin_support::range block;
    std::uint32_t lack_count; // the sources that do not have all of it
    std::uint32_t density;    // its share outside the examined ranges, in 1/1024
};

// Returns the blocks of the file that `examined` touches, in order; none if the file's size is 0.
std::vector<block_density> calc_block_density(const source_sets& sources,
                                              const plugin_support::range_queue& examined,
                                              std::uint64_t file_size, std::uint64_t block_size);

// A piece of the file that the same number of sources have.
struct owner_count {
    plugin_support::range piece;
    std::uint32_t owners; // at least 1

    bool operator==(const owner_count&) const = default;
};

// Returns the pieces of `undownloaded` that any source has, the rarest first, and of equally rare ones the
// shortest. Only whole blocks of 128 KiB count, and the file's shorter last one.
std::vector<owner_count> owner_counts(const plugin_support::range_queue& undownloaded,
                                      const source_sets& sources, std::uint64_t file_size);

// Returns the rarest of the pieces, which are in the order above: at most `max_count`, and with `divisor` 3
// about a third of them, or of the `missing` bytes. Returns none if all are equally rare.
plugin_support::range_queue select_rarest(const std::vector<owner_count>& pieces, std::uint64_t missing,
                                          std::size_t max_count, std::uint32_t divisor);

} // namespace wendle
