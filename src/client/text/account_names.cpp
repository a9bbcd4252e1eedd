#include "client/text/account_names.h"

#include <algorithm>

namespace client {
namespace {

bool is_letter_or_digit(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

} // namespace

bool IsAccountNameChar(char c) {
    return is_letter_or_digit(c) || std::string_view("-.@_").find(c) != std::string_view::npos;
}

bool IsValidEmail(std::string_view text) {
    constexpr std::size_t min_length = 5, max_length = 55;
    if (text.size() < min_length || text.size() > max_length) return false;
    if (!std::ranges::all_of(text, IsAccountNameChar)) return false;
    if (!is_letter_or_digit(text.front()) || text.ends_with('.')) return false;
    if (std::ranges::count(text, '@') != 1 || text.find("@.") != text.npos || text.find(".@") != text.npos)
        return false;
    const auto dots = std::ranges::count(text.substr(text.find('@')), '.');
    return dots >= 1 && dots <= 3;
}

bool IsValidPassword(std::string_view text) {
    return text.find_first_not_of(' ') != text.npos &&
           text.find_first_of("`~!@#$^&*()=+[]{}\"|;'?/<>:,\\") == text.npos;
}

} // namespace client
