// A tagSTRING for passing a string to an interface method. It does not copy: the string must outlive it.
#pragma once

#include "interfaces/com/tag_string.h"

#include <string>
#include <vector>

namespace plugin_support {

struct STRING_EX : tagSTRING {
    STRING_EX(std::string_view text);
    STRING_EX(const std::string& text) : STRING_EX(std::string_view(text)) {}
    STRING_EX(const char* text) : STRING_EX(text ? std::string_view(text) : std::string_view()) {}
};

// A tagSTRING_ARRAY over a vector of strings, which must outlive it unless `own_copies` is set. With own
// copies, an empty string has a null data pointer.
class STRING_ARRAY_EX : public tagSTRING_ARRAY {
public:
    explicit STRING_ARRAY_EX(const std::vector<std::string>& texts, bool own_copies = false);
    STRING_ARRAY_EX(const STRING_ARRAY_EX&) = delete;
    STRING_ARRAY_EX& operator=(const STRING_ARRAY_EX&) = delete;

private:
    std::vector<std::string> copies_;
    std::vector<tagSTRING> list_;
};

void string_array_to_vector(tagSTRING_ARRAY texts, std::vector<std::string>& out);

} // namespace plugin_support
