// The virtual disk: the sync folder in the side bar of the file manager, and the registry keys that go with
// it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace shell {

// The first two return false if the side bar, or the registry, could not be changed. The folder's path has
// the system's form.
bool RegisterVirtualDisk(std::string_view display_name, std::string_view folder);
bool UnregisterVirtualDisk();
bool IsVirtualDiskRegistered();

// Returns the class ids of the objects that add pages to the disk's properties.
std::vector<std::string> property_sheet_handlers();

} // namespace shell
