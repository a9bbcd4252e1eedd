// Libraries as their objects and callers see them.
#pragma once

#include "interfaces/unknown.h"
#include "platform/handle.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace plugin_support {

// Makes an object of a class that the library hands out. `out` is left alone when that fails early: clear it
// first.
bool create_instance_from_module(platform::handle module, const guid& class_id, const guid& id, void** out);

// Whether none of the library's objects is alive.
bool module_can_unload(platform::handle module);

// The file name of the library that some code belongs to, or nothing.
std::string module_file_name(const void* code);

// For diagnostics: both take any pointer, also one to an object that is gone.
std::string get_interface_module_name(const IUnknown* face);
std::string describe_interface_method(const IUnknown* face, std::size_t index);

bool file_version_numbers(std::string_view file, std::uint16_t& major, std::uint16_t& minor,
                          std::uint16_t& build, std::uint16_t& revision);

} // namespace plugin_support
