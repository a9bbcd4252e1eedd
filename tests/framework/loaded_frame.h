#pragma once

#include "framework/started_frame.h"
#include "platform/process/module.h"
#include "plugin_support/com/module_frame.h"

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

// A frame for tests that play its part: its thread is the one that creates it, and never runs its loop. So
// the code under test may be called directly, and no timer fires and no message arrives by itself.
class played_frame : loaded_framework {
public:
    played_frame() {
        EXPECT_EQ(plugin_->Init(true, make_settings(ui_mode).get(), nullptr, 0), S_OK);
        plugin_support::module_frame = plugin_.as<IAsynFrame>();
    }
    ~played_frame() {
        plugin_support::module_frame = nullptr;
        plugin_->Uninit();
    }

private:
    const com_ptr<IAsynFramePlugin> plugin_ =
        make_frame(*platform::find_function<decltype(DllGetClassObject)>(library.get(), "DllGetClassObject"));
};

} // namespace framework
