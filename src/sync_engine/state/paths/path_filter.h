// Which names are never synced, and which paths another client could not have.
#pragma once

#include "sync_engine/base/files/file_path.h"

namespace halvesta {

// The folder in the sync root that holds the engine's own files.
inline constexpr std::u16string_view cache_folder_name = u".norvek.cache";

// Returns true for names that are never synced, in either direction: those of the engine's own folder, of
// downloads in progress, and of what desktops and editors leave beside the user's files.
bool is_ignored_name(std::u16string_view name);

// Returns true for the files by which office programs tell each other that a document is open. They are
// synced, but come and go without the user's doing.
bool is_lock_name(std::u16string_view name);

// Returns true for a local path that a client on another system could not create: its last name is reserved
// or has a forbidden character, or the whole path is too long.
bool is_reserved_device_name(const file_path& local_path);

} // namespace halvesta
