#include "platform/desktop/file_uri.h"

#include <charconv>

namespace platform {
namespace {

constexpr std::string_view scheme = "file://";

bool is_unreserved(char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') ||
           std::string_view("-._~/").find(c) != std::string_view::npos;
}

} // namespace

std::string to_file_uri(std::string_view native) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    std::string uri(scheme);
    for (const char c : native) {
        const auto byte = static_cast<unsigned char>(c);
        if (is_unreserved(c))
            uri += c;
        else
            uri.append({'%', digits[byte >> 4], digits[byte & 15]});
    }
    return uri;
}

std::optional<std::string> from_file_uri(std::string_view uri) {
    if (!uri.starts_with(scheme)) return std::nullopt;
    uri.remove_prefix(scheme.size());
    if (!uri.starts_with('/')) return std::nullopt; // on another computer
    std::string native;
    for (std::size_t i = 0; i < uri.size(); ++i) {
        if (uri[i] != '%') {
            native += uri[i];
            continue;
        }
        unsigned char byte = 0;
        const std::string_view code = uri.substr(i + 1, 2);
        const char* const end = code.data() + code.size();
        if (code.size() != 2 || std::from_chars(code.data(), end, byte, 16).ptr != end || byte == 0)
            return std::nullopt;
        native += static_cast<char>(byte);
        i += 2;
    }
    return native;
}

} // namespace platform
