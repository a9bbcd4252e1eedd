#include "plugin_support/host_access/running_host.h"

#include "plugin_support/base/assertion.h"
#include "plugin_support/com/plugin_object.h"

namespace plugin_support {
namespace {

constexpr std::string_view host_library = "Pindrel.dll";

} // namespace

std::string_view describe(load_error error) {
    switch (error) {
    case load_error::none: break;
    case load_error::no_library: return "there is no Pindrel.dll beside this program";
    case load_error::no_host_object: return "the Pindrel.dll beside this program is not the plug-in host";
    case load_error::init_failed: return "the framework is missing or fails";
    }
    return "";
}

load_error running_host::start() {
    vorhelm_assert(!host_);
    const platform::unique_handle library = platform::load_library(host_library);
    if (!library) return load_error::no_library;
    module_object<IDownloadLib> host(host_library, CLSID_DownloadLib);
    if (!host) return load_error::no_host_object;
    if (failed(host->Init({}))) {
        host->Uninit();
        return load_error::init_failed;
    }
    host_ = std::move(host);
    module_host = &*host_;
    return load_error::none;
}

void running_host::stop() {
    if (!host_) return;
    module_host = nullptr;
    host_->Uninit();
    host_ = {};
}

} // namespace plugin_support
