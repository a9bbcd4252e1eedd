#include "platform/settings/profile.h"

#include "platform/error.h"
#include "platform/files/whole_file.h"
#include "platform/settings/internal/profile_text.h"

#include <algorithm>
#include <charconv>

namespace platform {
namespace {

std::optional<profile_text> load(std::string_view path) {
    auto content = read_whole_file(path);
    if (!content) return std::nullopt;
    return profile_text(std::move(*content));
}

std::string_view without_quotes(std::string_view value) {
    const bool quoted =
        value.size() >= 2 && value.front() == value.back() && (value.front() == '"' || value.front() == '\'');
    return quoted ? value.substr(1, value.size() - 2) : value;
}

std::string_view cut(std::string_view text, std::size_t max_length) {
    if (text.size() <= max_length) return text;
    while (max_length > 0 && (text[max_length] & 0xC0) == 0x80) --max_length; // inside a character
    return text.substr(0, max_length);
}

} // namespace

std::vector<std::string> profile_sections(std::string_view path) {
    std::vector<std::string> names;
    const auto profile = load(path);
    if (!profile) return names;
    for (const auto& line : profile->lines())
        if (line.kind == profile_text::line::section) names.push_back(line.name);
    return names;
}

std::vector<std::string> profile_section(std::string_view path, std::string_view section) {
    std::vector<std::string> lines;
    const auto profile = load(path);
    if (!profile) return lines;
    for (const auto& line : profile->find_section(section)) {
        if (line.kind == profile_text::line::entry) lines.push_back(line.name + "=" + line.value);
        if (line.kind == profile_text::line::loose) lines.push_back(line.name);
    }
    return lines;
}

std::optional<std::string> read_profile(std::string_view path, std::string_view section, std::string_view key,
                                        std::size_t max_length) {
    const auto profile = load(path);
    if (!profile) return std::nullopt;
    if (const auto* line = profile->find(section, key))
        return std::string(cut(without_quotes(line->value), max_length));
    set_last_error(file_not_found);
    return std::nullopt;
}

std::int32_t read_profile_int(std::string_view path, std::string_view section, std::string_view key,
                              std::int32_t if_missing) {
    const auto value = read_profile(path, section, key);
    if (!value) return if_missing;
    std::int64_t number = 0;
    std::from_chars(value->data(), value->data() + value->size(), number);
    return static_cast<std::int32_t>(number); // unsigned numbers are stored here, too
}

bool write_profile(std::string_view path, std::string_view section, std::string_view key,
                   std::string_view value) {
    const profile_value only{key, value};
    return write_profile(path, section, {&only, 1});
}

bool write_profile(std::string_view path, std::string_view section, std::span<const profile_value> values) {
    const auto fits_one_line = [](std::string_view text) {
        return text.find_first_of(std::string_view("\r\n\0", 3)) == text.npos;
    };
    if (!fits_one_line(section) || !std::ranges::all_of(values, [&](const profile_value& each) {
            return fits_one_line(each.key) && fits_one_line(each.value);
        })) {
        set_last_error(invalid_parameter);
        return false;
    }
    return change_whole_file(path, [&](std::string content) {
        for (const auto& [key, value] : values)
            content = profile_text(std::move(content)).with(section, key, value);
        return content;
    });
}

std::string profile_line(std::string_view key, std::string_view value) {
    return std::string(key).append("=").append(value.substr(0, value.find_first_of("\r\n"))).append("\r\n");
}

} // namespace platform
