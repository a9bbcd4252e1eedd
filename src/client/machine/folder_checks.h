// Checks of the folder that a user chooses to sync. Paths have the system's form.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace client {

// Returns the root of the fixed drive with the most free space. There is only one fixed drive.
constexpr std::string_view GetMostFreeFixedDrive() {
    return "C:\\";
}

// Returns true if the path begins with a drive that exists.
bool DriveHasSpaceInfo(std::string_view path);

// Returns true if other systems could have the folder too: its drive exists, and no name holds one of :*?"<>|
// or is that of a device.
bool IsValidFolderPath(std::string_view path);
bool IsFreeOfDeviceNames(std::string_view path);

// Returns false for the root of a drive, and for a drive that does not exist.
bool IsFolderBelowDriveRoot(std::string_view path);

// Returns nullopt if the folder is missing or cannot be listed.
std::optional<bool> IsFolderEmpty(std::string_view path);

// Returns true for a folder that holds the user's home, Norvek's own data or its program, and for one that
// lies among that data or in the checkout that the program was built in. Syncing it would upload the
// password's digest and the databases while they change, or put the user's files where they go with the
// program.
bool HoldsOwnData(std::string_view path);

// Returns true if a new file can be made in the folder. No other file is touched, and none is left behind.
bool IsFolderWritable(std::string_view path);

// Converts a Linux path that a user has typed, which has to begin with `/` or `~/`, and follows its links.
// Returns nullopt if the system has no such path.
std::optional<std::string> from_typed_path(std::string_view typed);

// What speaks against syncing a folder. The values are the ids of the texts that say so.
enum class folder_fault : std::uint32_t {
    none = 0,
    cannot_create = 252,
    hfs_volume = 253,
    cannot_write = 254, // or cannot be listed
    not_allowed = 332,  // a root, or what HoldsOwnData tells
    not_empty = 342,    // the user decides
    invalid_path = 345,
};

// Checks the folder that is to be synced. It is created if it is missing and nothing else speaks against it.
folder_fault prepare_sync_folder(const std::string& path);

} // namespace client
