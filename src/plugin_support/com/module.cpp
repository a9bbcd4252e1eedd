#include "plugin_support/com/module.h"

#include "interfaces/com/plugin_exports.h"

#include <array>
#include <cstdio>
#include <cstring>

namespace plugin_support {
namespace {

std::string file_name_of(const std::string& path) {
    return path.substr(path.rfind('\\') + 1);
}

template <class T>
bool read_word(const void* from, T& out) {
    static_assert(sizeof out == sizeof(void*));
    if (!platform::is_readable(from)) return false;
    std::memcpy(&out, from, sizeof out);
    return true;
}

// Returns a method's address from the object's vtable, or null if that cannot be read.
const void* method_address(const IUnknown* object, std::size_t index) {
    const void* const* table = nullptr;
    const void* code = nullptr;
    return read_word(object, table) && read_word(table + index, code) ? code : nullptr;
}

} // namespace

bool create_instance_from_module(platform::handle module, const guid& class_id, const guid& id, void** out) {
    const auto get = platform::find_function<decltype(DllGetClassObject)>(module, "DllGetClassObject");
    com_ptr<IClassFactory> factory;
    if (!get || failed(get(class_id, IClassFactory::iid, factory.out_void())) || !factory) return false;
    factory->CreateInstance(nullptr, id, out);
    return *out != nullptr;
}

bool module_can_unload(platform::handle module) {
    const auto ask = platform::find_function<decltype(DllCanUnloadNow)>(module, "DllCanUnloadNow");
    return ask && ask() == S_OK;
}

std::string module_file_name(const void* code) {
    const auto module = platform::find_module(code);
    return module ? file_name_of(module->path) : "";
}

std::string get_interface_module_name(const IUnknown* object) {
    return module_file_name(method_address(object, 0));
}

std::string describe_interface_method(const IUnknown* object, std::size_t index) {
    std::array<char, 260> text;
    const void* const code = method_address(object, index);
    const auto module = platform::find_module(code);
    if (!module || module->path.empty()) {
        std::snprintf(text.data(), text.size(), "Bad IUnknown:0x%08zX",
                      reinterpret_cast<std::uintptr_t>(object));
        return text.data();
    }
    const auto version = platform::read_file_version(module->path).value_or(platform::file_version{});
    std::snprintf(text.data(), text.size(), "%s[%d.%d.%d.%d]:0x%08zX[%zX]",
                  file_name_of(module->path).c_str(), version.major, version.minor, version.build,
                  version.revision, module->base, reinterpret_cast<std::uintptr_t>(code) - module->base);
    return text.data();
}

} // namespace plugin_support
