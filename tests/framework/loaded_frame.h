#pragma once

#include "framework/started_frame.h"
#include "platform/process/module.h"

namespace framework {

struct loaded_framework {
    const platform::unique_handle library = platform::load_library("framework.dll");
};

// A running frame from the framework's shared library, as plug-ins see it. The library stays loaded as long
// as the frame.
class loaded_frame : loaded_framework, public started_frame {
public:
    explicit loaded_frame(const setting_values& settings = {})
        : started_frame(settings, make_frame(*platform::find_function<decltype(DllGetClassObject)>(
                                      library.get(), "DllGetClassObject"))) {}
};

} // namespace framework
