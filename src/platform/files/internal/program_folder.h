#pragma once

#include <optional>
#include <string>

namespace platform {

// Returns the folder of the program's own files in the user's data folder. It need not exist.
std::optional<std::string> program_folder();

} // namespace platform
