#pragma once

#include "framework/started_frame.h"
#include "platform/module.h"
#include "plugin_support/com/module.h"

namespace halvesta {

// A running frame of the framework's library, as the engine meets it.
class loaded_frame : public framework::started_frame {
public:
    loaded_frame() : started_frame(load()) {}

private:
    static com_ptr<IAsynFramePlugin> load() {
        static const platform::unique_handle library = platform::load_library("framework.dll");
        com_ptr<IAsynFramePlugin> plugin;
        plugin_support::create_instance_from_module(library.get(),
                                                    "{102BB7B2-307F-4F26-8EAC-54B1EE1F3F87}"_guid,
                                                    IAsynFramePlugin::iid, plugin.out_void());
        return plugin;
    }
};

} // namespace halvesta
