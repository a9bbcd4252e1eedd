// Starts the host and prints its plug-ins as they load and unload, until it is asked to quit.
#include "client/main/plugin_log.h"
#include "platform/process/quit_request.h"
#include "platform/threads/message_queue.h"
#include "plugin_support/com/module.h"
#include "plugin_support/files/file_version.h"

#include <iostream>

namespace {

struct wanted_service {
    guid id;
    const char* name;
};

// The services that the program needs from its plug-ins.
constexpr wanted_service wanted_services[] = {
    {"{1C8F7FCA-A638-4875-B979-0DC14C4A6791}"_guid, "the update control"},
    {"{45A935AA-9822-4FA5-9DE3-579E76522C94}"_guid, "the sync engine"},
};

void print_what_is_missing(IDownloadLib& host) {
    std::string missing;
    for (const auto& [id, name] : wanted_services) {
        com_ptr<IUnknown> service;
        host.QueryObject(id, service.out_void());
        if (!service) missing.append(missing.empty() ? "" : ", ").append(name);
    }
    if (!missing.empty()) std::cout << "Missing: " << missing << std::endl;
}

} // namespace

int main() {
    const platform::unique_handle quit = platform::create_quit_request();
    const plugin_support::module_object<IDownloadLib> host("Pindrel.dll", CLSID_DownloadLib);
    if (!host) {
        std::cerr << "Norvek cannot start: there is no Pindrel.dll beside it." << std::endl;
        return 1;
    }

    const auto log = platform::make_object<client::plugin_log>(*host);
    host->Advise(log.get());
    const bool started = succeeded(host->Init({}));
    if (started) {
        print_what_is_missing(*host);
        std::cout << "Norvek " << plugin_support::file_version_string(platform::program_path())
                  << " runs. Ctrl-C ends it." << std::endl;
        platform::dispatch_messages_until(quit.get()); // in UI mode this is the frame thread
    } else {
        std::cerr << "Norvek cannot start: its framework is missing or fails." << std::endl;
    }
    host->Uninit();
    host->Unadvise(log.get());
    return started ? 0 : 1;
}
