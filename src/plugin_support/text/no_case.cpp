#include "plugin_support/text/no_case.h"

#include "platform/text/text.h"

#include <algorithm>

namespace plugin_support {
namespace {

template <class Char>
std::size_t find(std::basic_string_view<Char> text, std::basic_string_view<Char> needle) {
    const auto found =
        std::search(text.begin(), text.end(), needle.begin(), needle.end(),
                    [](Char a, Char b) { return platform::to_lower(a) == platform::to_lower(b); });
    return found == text.end() && !needle.empty() ? text.npos
                                                  : static_cast<std::size_t>(found - text.begin());
}

} // namespace

std::size_t find_no_case(std::string_view text, std::string_view needle) {
    return find(text, needle);
}

std::size_t find_no_case_w(std::u16string_view text, std::u16string_view needle) {
    return find(text, needle);
}

bool equals_no_case(std::string_view a, std::string_view b) {
    return a.size() == b.size() && find(a, b) == 0;
}

bool equals_no_case_w(std::u16string_view a, std::u16string_view b) {
    return a.size() == b.size() && find(a, b) == 0;
}

} // namespace plugin_support
