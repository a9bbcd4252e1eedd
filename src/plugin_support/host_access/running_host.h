#pragma once

#include "interfaces/host/download_lib.h"
#include "plugin_support/com/module.h"

#include <string_view>

namespace plugin_support {

// Why the host does not run.
enum class load_error : std::int32_t {
    none = 0,
    no_library = 30105,
    no_host_object = 30106,
    init_failed = 30107,
};

// Returns what is missing, as a clause to print for the user.
std::string_view describe(load_error error);

// A program's plug-in host. While it runs, the program has it as its `module_host`, so that query_service and
// the wrappers of the host's services work as they do in a plug-in.
//
// One thread starts and stops it. In UI mode that is the frame thread, and must not do so inside an event.
class running_host {
public:
    running_host() = default;
    ~running_host() { stop(); }

    // Returns when the first plug-ins are loaded. After a failure nothing is left running.
    load_error start();
    // Release the plug-ins' objects first: a library with a living object stays loaded.
    void stop();

    IDownloadLib* get() const { return host_ ? &*host_ : nullptr; }

private:
    module_object<IDownloadLib> host_; // empty unless it runs
};

} // namespace plugin_support
