// Names of which each belongs to one process at a time.
#pragma once

#include "platform/handle.h"

#include <cstdint>
#include <string_view>

namespace platform {

// Takes a name in the user's data folder, until the handle is closed or the process ends. Fails with
// already_exists while another process has it. A program that replaces this one does not inherit it.
unique_handle claim_name(std::string_view name);

// Returns the id of the process that has taken the name, or 0 if that is none or this one.
std::int32_t owner_of_name(std::string_view name);

} // namespace platform
