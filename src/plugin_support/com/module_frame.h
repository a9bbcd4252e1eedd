#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_frame.h"

namespace plugin_support {

// The frame that this library's code runs on, from Load to Unload; null if the host has none.
inline com_ptr<IAsynFrame> module_frame;

} // namespace plugin_support
