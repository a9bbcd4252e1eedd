#include "plugin_support/text/text_tools.h"

#include <algorithm>
#include <charconv>

namespace plugin_support {

std::string to_upper(std::string_view text) {
    std::string upper(text);
    for (char& c : upper)
        if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
    return upper;
}

bool has_multibyte_chars(const void* bytes, std::uint32_t length) {
    return bytes && platform::to_utf16({static_cast<const char*>(bytes), length}).size() < length;
}

bool string_has_multibyte_chars(std::string_view text) {
    return has_multibyte_chars(text.data(), static_cast<std::uint32_t>(text.size()));
}

void split_string(std::string_view text, char delimiter, std::vector<std::string>& out) {
    std::vector<std::string> fields; // `text` may be a view of a string in `out`
    while (!text.empty()) {
        const std::size_t end = std::min(text.find(delimiter), text.size());
        fields.emplace_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    out = std::move(fields);
}

bool find_crlf(const char* bytes, std::size_t length, std::size_t& position) {
    const std::size_t found = std::string_view(bytes, length).find("\r\n");
    if (found == std::string_view::npos) return false;
    position = found;
    return true;
}

bool parse_reply_line(const char* line, std::size_t length, int& code, std::string& text) {
    constexpr std::size_t digits = 3;
    if (length < digits || (length > digits && line[digits] != ' ')) return false;
    unsigned value = 0; // unsigned, so that a sign is rejected
    const auto [stop, error] = std::from_chars(line, line + digits, value);
    if (error != std::errc{} || stop != line + digits) return false;
    code = static_cast<int>(value);
    text.assign(line + std::min(length, digits + 1), line + length);
    return true;
}

} // namespace plugin_support
