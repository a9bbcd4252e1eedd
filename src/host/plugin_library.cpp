#include "host/plugin_library.h"

#include "host/plugin_table.h"
#include "platform/module.h"
#include "plugin_support/base/paths.h"
#include "plugin_support/com/module.h"

namespace pindrel {

plugin_library::plugin_library(const plugin_entry& entry) {
    if (entry.library.empty()) return;
    const bool is_path = entry.library.find(':') != std::string::npos;
    module_ = platform::load_library(is_path ? entry.library : plugin_support::get_exe_dir() + entry.library);
    if (!module_ || !plugin_support::create_instance_from_module(module_.get(), entry.class_id,
                                                                 IDownloadLibPlugin::iid, object_.out_void()))
        close();
}

plugin_library& plugin_library::operator=(plugin_library&& other) noexcept {
    close();
    module_ = std::move(other.module_);
    object_ = std::move(other.object_);
    return *this;
}

void plugin_library::close() {
    object_ = nullptr;
    if (module_ && !plugin_support::module_can_unload(module_.get())) module_.release();
    module_.reset();
}

} // namespace pindrel
