#pragma once

#include "interfaces/download_lib.h"
#include "interfaces/download_lib_events.h"
#include "platform/com/com_object.h"

#include <string>
#include <vector>

namespace client {

// Prints the plug-ins as they come and go. The host only tells of services, but each plug-in has some: at
// every notice the log looks at what is loaded now.
class plugin_log final : public platform::com_object<IDownloadLibEvents> {
public:
    explicit plugin_log(IDownloadLib& host) : host_(host) {}

    HRESULT OnObjectRegistered(const guid&, IUnknown*) override { return print_changes(); }
    HRESULT OnObjectUnregistered(const guid&, IUnknown*) override { return print_changes(); }
    HRESULT OnInit() override { return print_changes(); }
    HRESULT OnUninit() override { return print_changes(); }

private:
    HRESULT print_changes();

    IDownloadLib& host_; // which outlives its sinks
    std::vector<std::string> loaded_;
};

} // namespace client
