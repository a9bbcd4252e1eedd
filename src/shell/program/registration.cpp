#include "shell/program/registration.h"

#include "interfaces/com/plugin_exports.h"
#include "platform/desktop/theme_icons.h"
#include "platform/error.h"
#include "platform/files/file.h"
#include "platform/files/path.h"
#include "platform/process/module.h"

#include <iostream>

namespace shell {
namespace {

// Prints what has failed. Returns `succeeded`.
bool report(bool succeeded, const std::string& what) {
    const std::uint32_t error = platform::last_error();
    if (!succeeded)
        std::cerr << what << " fails: error " << error << ". " << platform::error_message(error) << std::endl;
    return succeeded;
}

// Calls the libraries' own functions for their registration.
bool call_libraries(const char* function) {
    bool result = true;
    for (const std::string library : {"Olbrisk.dll", "Pellory.dll"}) {
        const platform::unique_handle loaded = platform::load_library(library);
        const auto found =
            loaded ? platform::find_function<decltype(DllRegisterServer)>(loaded.get(), function) : nullptr;
        result &= report(found && succeeded(found()), function + (" of " + library));
    }
    return result;
}

// The file manager takes icons only from a theme, by their names.
std::string theme_icons() {
    return platform::library_path("OlbriskOverlays") + "\\icons\\hicolor";
}

// The link by which the loader in Nautilus's own folder finds this user's extension.
std::string extension_link() {
    return platform::find_folder(platform::known_folder::common_data).value_or("") +
           "\\nautilus-extension.so";
}

} // namespace

bool register_extensions() {
    bool result = call_libraries("DllRegisterServer");
    result &= report(platform::add_theme_icons(theme_icons()), "Adding the icons");
    result &= report(platform::create_link(extension_link(), platform::library_path("norvek-nautilus.so")),
                     "Linking the extension");
    return result;
}

bool unregister_extensions() {
    bool result = call_libraries("DllUnregisterServer");
    result &= report(platform::remove_theme_icons(theme_icons()), "Removing the icons");
    result &=
        report(platform::delete_file(extension_link()) || platform::last_error() == platform::file_not_found,
               "Removing the extension");
    return result;
}

} // namespace shell
