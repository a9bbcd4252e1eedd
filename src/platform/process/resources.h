// Texts for users, which live in a library for each language.
#pragma once

#include "platform/handle.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace platform {

// Loads a library of texts by its path, and fails if that cannot be loaded. The handle then serves the texts
// of its sibling in the user's language, where there is one: "zh-CN.dll" for simplified Chinese, "zh-TW.dll"
// for traditional Chinese, and "en-US.dll" for all other languages.
unique_handle load_resource_library(std::string_view path);

// Returns the text with this id, or an empty string if the library has none.
std::u16string load_text(handle library, std::uint32_t id);

} // namespace platform
