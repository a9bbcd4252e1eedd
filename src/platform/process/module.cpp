#include "platform/process/module.h"

#include "platform/error.h"
#include "platform/files/path.h"
#include "platform/internal/object_table.h"
#include "platform/text/text.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <dlfcn.h>
#include <link.h>
#include <span>
#include <sys/syscall.h>
#include <unistd.h>

namespace platform {
namespace {

class library : public object {
public:
    explicit library(void* loaded) : loaded_(loaded) {}
    ~library() override { dlclose(loaded_); }

    // Returns a symbol that the library itself exports, or null; dlsym alone also searches its dependencies.
    void* own_symbol(const char* name) const {
        void* const found = dlsym(loaded_, name);
        Dl_info place;
        void* home = nullptr;
        return found && dladdr1(found, &place, &home, RTLD_DL_LINKMAP) && home == loaded_ ? found : nullptr;
    }

private:
    void* const loaded_;
};

// Calls the visitor for the program and each loaded library until it returns true. The loader's lock is held
// meanwhile, so the visitor should only read and copy.
template <class Visitor>
bool visit_loaded(Visitor visitor) {
    const auto step = [](dl_phdr_info* loaded, std::size_t, void* visitor) -> int {
        return (*static_cast<Visitor*>(visitor))(*loaded);
    };
    return dl_iterate_phdr(step, &visitor) != 0;
}

} // namespace

std::string program_path() {
    std::array<char, PATH_MAX> buffer;
    const ssize_t length = readlink("/proc/self/exe", buffer.data(), buffer.size());
    if (length < 0) return "";
    std::string_view path(buffer.data(), static_cast<std::size_t>(length));
    // Appended by the kernel after an update replaced the file.
    constexpr std::string_view mark = " (deleted)";
    if (path.ends_with(mark)) path.remove_suffix(mark.size());
    return from_native_path(path).value_or("");
}

std::string library_path(std::string_view file) {
    if (file.find_first_of(":\\/") != file.npos) return std::string(file);
    std::string path = program_path();
    path.resize(path.rfind('\\') + 1);
    return path.append(file);
}

unique_handle load_library(std::string_view file) {
    const auto path = native_path(library_path(file));
    if (!path) return {};
    void* const loaded = dlopen(path->c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!loaded) {
        set_last_error(access(path->c_str(), F_OK) == 0 ? not_a_library : library_not_found);
        return {};
    }
    return unique_handle(add_object(std::make_shared<library>(loaded)));
}

void* find_export(handle id, const char* name) {
    const auto found = find<library>(id);
    if (!found) return nullptr;
    void* const symbol = found->own_symbol(name);
    if (!symbol) set_last_error(export_not_found);
    return symbol;
}

std::optional<std::string> loaded_library_path(std::string_view file_name) {
    std::string path;
    const bool found = visit_loaded([&](const dl_phdr_info& loaded) {
        path = loaded.dlpi_name;
        return equal_ignoring_case(std::string_view(path).substr(path.rfind('/') + 1), file_name);
    });
    return found ? from_native_path(path) : std::nullopt;
}

std::vector<std::string> loaded_modules() {
    std::vector<std::string> native;
    visit_loaded([&](const dl_phdr_info& loaded) {
        native.emplace_back(loaded.dlpi_name);
        return false;
    });
    std::vector<std::string> paths{program_path()};
    for (const std::string& name : native)
        // The program has no name here, and the kernel's own library no path.
        if (auto path = name.starts_with('/') ? from_native_path(name) : std::nullopt)
            paths.push_back(std::move(*path));
    return paths;
}

std::optional<module_info> find_module(const void* address) {
    const auto wanted = reinterpret_cast<std::uintptr_t>(address);
    std::string path; // empty for the program itself
    std::uintptr_t base = 0;
    const bool found = visit_loaded([&](const dl_phdr_info& loaded) {
        bool inside = false;
        base = UINTPTR_MAX;
        for (const ElfW(Phdr) & segment : std::span(loaded.dlpi_phdr, loaded.dlpi_phnum)) {
            if (segment.p_type != PT_LOAD) continue;
            const std::uintptr_t begin = loaded.dlpi_addr + segment.p_vaddr;
            base = std::min(base, begin);
            inside |= (segment.p_flags & PF_X) && wanted >= begin && wanted < begin + segment.p_memsz;
        }
        if (inside) path = loaded.dlpi_name;
        return inside;
    });
    if (!found) return std::nullopt;
    return module_info{path.empty() ? program_path() : from_native_path(path).value_or(""), base};
}

bool is_readable(const void* address) {
    // The call reads a word at the address before it rejects -1 as an invalid operation.
    return syscall(SYS_rt_sigprocmask, -1, address, nullptr, sizeof(std::uint64_t)) != 0 && errno == EINVAL;
}

} // namespace platform
