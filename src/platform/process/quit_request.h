// Being asked to end: by Ctrl-C, by `kill`, or because the terminal closes.
#pragma once

#include "platform/handle.h"

namespace platform {

// Signalled when the program is asked to end; each wait takes one such request. Without this handle, and
// again after it was closed, a request ends the program at once. To be made before the program starts any
// thread, and closed on the thread that made it.
//
// From then on the program also goes on when nobody reads its output any more: a `tee` behind it gets the
// same Ctrl-C, and is often the first to go.
unique_handle create_quit_request();

} // namespace platform
