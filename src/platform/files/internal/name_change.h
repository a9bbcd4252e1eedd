// The single steps of deleting and renaming. They return an error code. Private to the platform layer.
#pragma once

#include "platform/files/file.h"
#include "platform/files/internal/native_place.h"
#include "platform/files/internal/share_table.h"

namespace platform {

// Returns no_error for a system call that returned 0, else the error for errno.
std::uint32_t result_of(int call);

bool is_directory(entry_name entry);

// Both respect the share modes of open files.
std::uint32_t unlink_entry(entry_name file);
std::uint32_t rename_entry(entry_name from, entry_name to, if_exists existing);

// Renames without asking the share table, for a caller that holds the claims on both files itself.
std::uint32_t rename_claimed(entry_name from, entry_name to, if_exists existing);

// Flushes an open file or folder, if its file system can do that.
std::uint32_t flush_opened(int descriptor);

// Flushes the folder that holds the name, so that the name survives a power cut.
std::uint32_t flush_name(const native_place& place);

} // namespace platform
