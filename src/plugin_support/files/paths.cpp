#include "plugin_support/files/paths.h"

#include "platform/process/module.h"
#include "plugin_support/com/module.h"

namespace plugin_support {
namespace {

std::string folder_of(std::string path) {
    path.erase(path.rfind('\\') + 1);
    return path;
}

// Returns an address in the calling library: each library has its own copy of this function.
const void* code_of_this_library() {
    return reinterpret_cast<const void*>(&code_of_this_library);
}

} // namespace

std::string get_exe_path() {
    return platform::program_path();
}

std::string get_exe_dir() {
    return folder_of(get_exe_path());
}

std::string get_module_path() {
    const auto module = platform::find_module(code_of_this_library());
    return module ? module->path : "";
}

std::string get_module_dir() {
    return folder_of(get_module_path());
}

std::string get_module_file_name() {
    return module_file_name(code_of_this_library());
}

std::string get_parent_path(std::string_view path) {
    return std::string(path.substr(0, path.rfind('\\')));
}

std::u16string get_parent_path_w(std::u16string_view path) {
    return std::u16string(path.substr(0, path.rfind(u'\\')));
}

bool is_single_name(std::string_view text) {
    return !text.empty() && text != "." && text != ".." &&
           text.find_first_of(std::string_view("\\/\0", 3)) == text.npos;
}

} // namespace plugin_support
