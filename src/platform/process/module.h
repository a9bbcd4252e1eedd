// The program and its libraries: loading them, finding what they export, and where code lives. Every path
// that goes in or out looks like C:\Norvek\Pindrel.dll.
#pragma once

#include "platform/handle.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace platform {

// Loads a library: by its path, or by its bare name from beside the program. The library stays as long as one
// of its handles is open; loaded again after that, it starts afresh.
unique_handle load_library(std::string_view file);

// Null when the library exports no such name.
void* find_export(handle library, const char* name);

template <class Function>
Function* find_function(handle library, const char* name) {
    return reinterpret_cast<Function*>(find_export(library, name));
}

std::string program_path();

// Where a library is looked for: beside the program, unless it is named by a path.
std::string library_path(std::string_view file);

// The path of a library that is loaded already, found by its file name in any case.
std::optional<std::string> loaded_library_path(std::string_view file_name);

// The program or library that some code belongs to.
struct code_home {
    std::string path;    // empty when it cannot be expressed here
    std::uintptr_t base; // where it begins in memory
};

// Nothing when no code stands at the address.
std::optional<code_home> find_code_home(const void* address);

// Whether a pointer could be read there just now. It is meant for diagnostics of pointers that may dangle.
bool is_readable(const void* address);

struct file_version {
    std::uint16_t major, minor, build, revision;

    bool operator==(const file_version&) const = default;
};

// The version that the build wrote into a program or library of ours, read without loading it. A bare name is
// looked for beside the program. Nothing for any other file.
std::optional<file_version> read_file_version(std::string_view file);

} // namespace platform
