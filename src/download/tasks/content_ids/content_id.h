// The ids by which peers and the hub know a file. All are SHA-1 digests:
//   CID   of three samples of the file, or of all of a short one; it names a file before all of it is there
//   BCID  of one block
//   GCID  of the BCIDs of all blocks, in order (bcids_info.h)
#pragma once

#include "download/tasks/range_types.h"
#include "plugin_support/files/file_ex.h"

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

namespace ferrant {

using content_id = std::array<std::uint8_t, 20>;

inline constexpr std::uint32_t min_block_size = 256 << 10;
inline constexpr std::uint32_t max_block_size = 2 << 20;

// Returns the block size for a file of this size; for an unknown size (0) it is the smallest.
std::uint32_t calc_block_size(std::uint64_t file_size);

content_id sha1_buffer(const void* bytes, std::size_t length);

// Returns the ranges that the CID of a file of this size is made of.
range_queue get_cid_ranges(std::uint64_t file_size);
// Returns true if all of those ranges lie inside `at_hand`.
bool cid_ranges_covered(std::uint64_t file_size, const range_queue& at_hand);

// Fills the buffer with a range of the file. Returns false if it cannot deliver all of it.
using sample_reader = std::function<bool(range sample, void* buffer)>;

// Returns the CID of a file of this size, or nothing if a sample cannot be read.
std::optional<content_id> calc_cid(std::uint64_t file_size, const sample_reader& read);
// Return the CID of a file on the disk. A size of 0 stands for the file's own length. They throw a
// file_exception if the file cannot be read or is shorter than the size.
content_id calc_cid(plugin_support::file_ex& file, std::uint64_t file_size);
content_id calc_cid_of_path(std::string_view path, std::uint64_t file_size);

} // namespace ferrant
