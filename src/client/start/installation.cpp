#include "client/start/installation.h"

#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "platform/process/module.h"
#include "platform/text/text.h"
#include "plugin_support/files/file_version.h"
#include "plugin_support/files/folders.h"

namespace client {

void RegisterCrashHandler() {
    using register_crash =
        void(const char16_t* program, const char16_t* version, const char16_t*, const char16_t*);
    const platform::handle reporter = platform::load_library("Harrowell.dll").release(); // it stays loaded
    const auto start = platform::find_function<register_crash>(reporter, "RegisterCrash");
    const std::string version = plugin_support::file_version_string(platform::program_path());
    if (start) start(u"Norvek.exe", platform::to_utf16(version).c_str(), u"", u"");
}

void DeleteOldOverlayCopies() {
    const std::string folder =
        plugin_support::get_app_data_dir(/*create=*/false, /*common=*/false) + "shellext\\";
    const auto copies = platform::list_directory(folder, "*olbrisk_{*}.dll");
    if (!copies) return;
    for (const auto& copy : *copies) platform::delete_file(folder + std::string(copy.name));
}

} // namespace client
