#pragma once

#include "plugin_support/base/assertion.h"
#include "plugin_support/com/module_frame.h"

namespace plugin_support {

// Returns true on the frame thread, and everywhere while there is no frame. Where a class belongs to that
// thread, its functions assert this if a call from another one would be silently lost or could cost a file.
inline bool in_frame_thread() {
    return !module_frame || module_frame->IsInAsynFrameThread() == S_OK;
}

} // namespace plugin_support
