// Requests to end the program: Ctrl-C, `kill`, or a terminal that closes.
#pragma once

#include "platform/handle.h"

namespace platform {

// Returns a handle that is signalled from the first quit request on; at most one may exist. A second Ctrl-C
// or `kill` ends the program at once, whatever it is doing. A closing terminal does not count as a second
// request, because it sends several by itself. Without the handle, every request ends the program at once.
//
// From then on the program also survives a closed output pipe: a `tee` behind it gets the same Ctrl-C, and
// often ends first.
unique_handle create_quit_request();

} // namespace platform
