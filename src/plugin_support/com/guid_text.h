// GUIDs as text, in the form "{D2D3CA33-E582-49E9-83D8-A7CBAC3BB187}".
#pragma once

#include "interfaces/com/guid.h"

#include <string>
#include <string_view>

namespace plugin_support {

std::string guid_to_string(const guid& id);
guid string_to_guid(std::string_view text); // accepts either case; returns the zero GUID if malformed

} // namespace plugin_support
