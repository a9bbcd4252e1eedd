// Loading libraries, finding their exports, and mapping addresses to modules. All paths, in arguments and
// results, look like C:\Norvek\Pindrel.dll.
#pragma once

#include "platform/handle.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// Loads a library by its path, or by its bare name from the program's folder. It stays loaded while any of
// its handles is open; if it is loaded again after that, it starts with fresh state.
unique_handle load_library(std::string_view file);

// Returns the address of an exported symbol, or null if there is none.
void* find_export(handle library, const char* name);

template <class Function>
Function* find_function(handle library, const char* name) {
    return reinterpret_cast<Function*>(find_export(library, name));
}

std::string program_path();

// Returns the path that load_library would use: in the program's folder, unless `file` is a path.
std::string library_path(std::string_view file);

// Returns the path of an already loaded library, matching its file name case-insensitively.
std::optional<std::string> loaded_library_path(std::string_view file_name);

// Returns the paths of the program and then of all loaded libraries, except those that the system cannot
// represent.
std::vector<std::string> loaded_modules();

// The program or library that contains a code address.
struct module_info {
    std::string path;    // empty if the system cannot represent it
    std::uintptr_t base; // the load address
};

// Returns the module that contains the address, or nullopt if there is no code at it.
std::optional<module_info> find_module(const void* address);

// Returns true if a pointer could be read at the address just now. For diagnosing pointers that may dangle.
bool is_readable(const void* address);

struct file_version {
    std::uint16_t major, minor, build, revision;

    bool operator==(const file_version&) const = default;
};

// Reads the version that our build wrote into a program or library, without loading it. A bare name is looked
// up in the program's folder. Returns nullopt for any other file.
std::optional<file_version> read_file_version(std::string_view file);

} // namespace platform
