#pragma once

#include <string>

namespace halvesta {

// Returns the 16 bytes of a new random GUID, which identify one local change to the service.
std::string make_request_guid();

} // namespace halvesta
