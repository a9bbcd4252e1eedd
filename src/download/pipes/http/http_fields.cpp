#include "download/pipes/http/http_fields.h"

#include "platform/text/text.h"
#include "plugin_support/text/charset.h"
#include "plugin_support/text/no_case.h"
#include "plugin_support/url/url_codec.h"

#include <charconv>

namespace ferrant {
namespace {

using plugin_support::equals_no_case;
using plugin_support::url_record;
constexpr std::size_t npos = std::string_view::npos;

std::string_view trim(std::string_view text) {
    constexpr std::string_view blanks = " \t";
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

// Removes the text up to and with the first delimiter, or all of it, and returns it without the delimiter.
std::string_view take_until(std::string_view& text, char delimiter) {
    const std::string_view taken = text.substr(0, text.find(delimiter));
    text.remove_prefix(std::min(taken.size() + 1, text.size()));
    return taken;
}

std::optional<std::uint64_t> parse_number(std::string_view text) {
    text = trim(text);
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return number;
}

// Removes a parameter's value, quoted or not, with the semicolon behind it, and returns the value.
std::string take_parameter_value(std::string_view& text) {
    text = trim(text);
    if (!text.starts_with('"')) return std::string(trim(take_until(text, ';')));
    std::string value;
    for (text.remove_prefix(1); !text.empty() && text.front() != '"'; text.remove_prefix(1)) {
        if (text.starts_with("\\\"") || text.starts_with("\\\\")) text.remove_prefix(1);
        value += text.front();
    }
    take_until(text, ';');
    return value;
}

// Decodes "charset'language'escaped", as RFC 8187 has it. Returns an empty text for an unknown charset.
std::string decode_extended_value(std::string_view value) {
    const std::string_view charset = take_until(value, '\'');
    take_until(value, '\'');
    const std::string bytes = plugin_support::url_decode(value);
    if (equals_no_case(charset, "UTF-8")) return bytes;
    if (!equals_no_case(charset, "ISO-8859-1")) return {};
    std::u16string characters;
    for (const unsigned char byte : bytes) characters += byte;
    return platform::to_utf8(characters);
}

// Resolves "." and ".." in a path that begins with a slash, as RFC 3986 has it. The query stays as it is.
std::string remove_dot_segments(std::string_view target) {
    const std::string_view query = target.substr(std::min(target.find('?'), target.size()));
    std::string_view path = target.substr(0, target.size() - query.size());
    std::string result;
    while (!path.empty()) {
        const std::string_view segment = path.substr(0, path.find('/', 1));
        path.remove_prefix(segment.size());
        if (segment == "/.." && !result.empty()) result.erase(result.rfind('/'));
        if (segment != "/." && segment != "/..")
            result += segment;
        else if (path.empty())
            result += '/';
    }
    return result.append(query);
}

std::optional<url_record> parse_absolute(std::string text) {
    // The URL parser would take a query that follows the host directly for a part of the host.
    const std::size_t host_end = text.find_first_of("/?", text.find("://") + 3);
    if (host_end != npos && text[host_end] == '?') text.insert(host_end, "/");
    url_record url;
    if (!parse_url(text, url) || url.is_empty()) return std::nullopt;
    return url;
}

} // namespace

content_range parse_content_range(std::string_view value) {
    if (!equals_no_case(take_until(value, ' '), "bytes")) return {};
    std::string_view bounds = take_until(value, '/');
    const auto first = parse_number(take_until(bounds, '-'));
    const auto last = parse_number(bounds);
    content_range parsed{.size = parse_number(value)};
    if (first && last && *first <= *last && *last < range::open - 1)
        parsed.part = range::between(*first, *last + 1);
    return parsed;
}

bool is_page_type(std::string_view value) {
    const std::string_view type = trim(take_until(value, ';'));
    return type.empty() || equals_no_case(type, "text/html");
}

bool names_compression(std::string_view value) {
    while (!value.empty()) {
        const std::string_view coding = trim(take_until(value, ','));
        for (const char* const name : {"gzip", "x-gzip", "deflate", "compress", "x-compress", "br", "zstd"})
            if (equals_no_case(coding, name)) return true;
    }
    return false;
}

std::string parse_disposition_name(std::string_view value) {
    std::string plain;
    std::string extended;
    while (!value.empty()) {
        const std::size_t end = value.find_first_of(";=");
        if (end == npos) break;
        const std::string_view key = trim(value.substr(0, end));
        const bool has_value = value[end] == '=';
        value.remove_prefix(end + 1);
        if (!has_value) continue;
        const std::string parameter = take_parameter_value(value);
        if (equals_no_case(key, "filename")) plain = parameter;
        if (equals_no_case(key, "filename*")) extended = decode_extended_value(parameter);
    }
    // The detour through UTF-16 replaces what is no valid UTF-8.
    return platform::to_utf8(
        platform::to_utf16(!extended.empty() ? extended : plugin_support::to_utf8(plain)));
}

std::optional<url_record> resolve_location(const url_record& base, std::string_view value) {
    const std::string location(trim(take_until(value, '#')));
    if (location.empty()) return std::nullopt;
    if (location.starts_with("//")) return parse_absolute(base.scheme + location.substr(2));
    if (const std::size_t end = location.find_first_of(":/?"); end != npos && location[end] == ':')
        return location.compare(end, 3, "://") == 0 ? parse_absolute(location) : std::nullopt;

    const std::string base_path = base.path.substr(0, base.path.find('?'));
    url_record target = base;
    target.user.clear();
    target.password.clear();
    if (location.starts_with('/'))
        target.path = remove_dot_segments(location);
    else if (location.starts_with('?'))
        target.path = base_path + location;
    else
        target.path = remove_dot_segments(base_path.substr(0, base_path.rfind('/') + 1) + location);
    return target;
}

} // namespace ferrant
