// Classifying files by their extension (without the dot) or by their first bytes.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace plugin_support {

// Returns true for an extension of commonly downloaded files, in either case. The empty extension counts as
// known.
bool is_known_file_ext(std::string_view ext);
bool is_media_ext(std::string_view ext); // lower case only

// Detects a file's type from its first bytes and stores it as an extension. Returns the confidence: 100, or 0
// with an empty type if nothing matches.
int detect_file_type(std::size_t count, const void* bytes, std::string& type);

} // namespace plugin_support
