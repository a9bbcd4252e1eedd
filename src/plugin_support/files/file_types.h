// What kind of file something is, by its extension (without the dot) or by its first bytes.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace plugin_support {

// Extensions of things that people download, in either case. No extension is one of them.
bool is_known_file_ext(std::string_view ext);
bool is_media_ext(std::string_view ext); // lower case only

// The type as an extension, by the bytes that the file begins with, and how certain it is: 100, or 0 with an
// empty type when nothing matches.
int detect_file_type(std::size_t count, const void* bytes, std::string& type);

} // namespace plugin_support
