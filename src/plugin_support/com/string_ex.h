// Texts on their way across an interface. They refer to the strings they are made from.
#pragma once

#include "interfaces/tag_string.h"

#include <string>
#include <vector>

namespace plugin_support {

struct STRING_EX : tagSTRING {
    STRING_EX(std::string_view text);
    STRING_EX(const std::string& text) : STRING_EX(std::string_view(text)) {}
    STRING_EX(const char* text) : STRING_EX(text ? std::string_view(text) : std::string_view()) {}
};

// With own copies, the strings may go before the array does. An empty text then has no data at all.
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
