// What the downloads of earlier runs have left beside a path, which is that of the finished file. Any thread
// may call.
#pragma once

#include <cstdint>
#include <string>

namespace ferrant {

// The first progress file of a download up to this size is not flushed: fetching it again takes less.
inline constexpr std::uint64_t max_small_size = 1 << 20;

// Returns true if the data that the progress file describes is there. Throws a std::runtime_error if the
// progress file cannot be read.
bool has_task_data(const std::string& path);

// Deletes a progress file that stands for no download, because a crash has left it without data. If a power
// cut has emptied it, what there is of its small data file goes too. Leaves everything alone that is in use
// or may be somebody else's.
void delete_crash_remains(const std::string& path);

} // namespace ferrant
