#pragma once

#include "interfaces/download_lib.h"
#include "interfaces/download_lib_events.h"
#include "platform/com/com_object.h"

#include <string>
#include <vector>

namespace client {

// Prints plug-ins as they load and unload. The host reports only services, but every plug-in registers some,
// so the log compares the list of loaded plug-ins at each event.
class plugin_log final : public platform::com_object<IDownloadLibEvents> {
public:
    explicit plugin_log(IDownloadLib& host) : host_(host) {}

    HRESULT OnObjectRegistered(const guid&, IUnknown*) override { return print_changes(); }
    HRESULT OnObjectUnregistered(const guid&, IUnknown*) override { return print_changes(); }
    HRESULT OnInit() override { return print_changes(); }
    HRESULT OnUninit() override { return print_changes(); }

private:
    HRESULT print_changes();

    IDownloadLib& host_; // outlives its sinks
    std::vector<std::string> loaded_;
};

} // namespace client
