#include "sync_engine/session/texts/locale_module.h"

#include "platform/process/module.h"
#include "platform/process/resources.h"

namespace halvesta {
namespace {

// Returns the folder of the file that holds this code, with its last separator.
std::string engine_folder() {
    const auto engine = platform::find_module(reinterpret_cast<const void*>(&engine_folder));
    return engine ? engine->path.substr(0, engine->path.rfind('\\') + 1) : "";
}

} // namespace

bool locale_module::load() {
    library_ = platform::load_resource_library(engine_folder() + "Locales\\zh-CN.dll");
    return static_cast<bool>(library_);
}

std::u16string locale_module::load_string(text_id id) const {
    return platform::load_text(library_.get(), static_cast<std::uint32_t>(id));
}

} // namespace halvesta
