#include "platform/settings/internal/profile_text.h"

#include "platform/text/text.h"

#include <algorithm>
#include <cstring>

namespace platform {
namespace {

std::string_view trim(std::string_view text) {
    constexpr std::string_view blanks = " \t\r";
    const std::size_t first = text.find_first_not_of(blanks);
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

std::string from_utf16_bytes(std::string_view bytes) {
    std::u16string wide(bytes.size() / 2, u'\0');
    std::memcpy(wide.data(), bytes.data(), wide.size() * 2);
    return to_utf8(wide);
}

} // namespace

profile_text::profile_text(std::string bytes)
    : bytes_(std::move(bytes)), wide_(bytes_.starts_with("\xFF\xFE")) {
    const std::size_t unit = wide_ ? 2 : 1;
    bytes_.resize(bytes_.size() / unit * unit); // drop an incomplete code unit at the end
    std::size_t begin = wide_ ? 2 : bytes_.starts_with("\xEF\xBB\xBF") ? 3 : 0;
    for (std::size_t i = begin; i + unit <= bytes_.size(); i += unit) {
        if (bytes_[i] != '\n' || (wide_ && bytes_[i + 1] != 0)) continue;
        add_line(begin, i);
        begin = i + unit;
    }
    if (begin < bytes_.size()) add_line(begin, bytes_.size());
}

void profile_text::add_line(std::size_t begin, std::size_t end) {
    const std::string_view raw = std::string_view(bytes_).substr(begin, end - begin);
    const std::string text = wide_ ? from_utf16_bytes(raw) : std::string(raw);
    if (text.ends_with('\r'))
        end -= wide_ ? 2 : 1;
    else if (lines_.empty() && end < bytes_.size())
        line_break_ = "\n"; // keep the file's line ending style

    const std::string_view content = trim(text);
    const std::size_t bracket = content.rfind(']');
    const std::size_t equals = content.find('=');
    if (content.empty() || content.front() == ';')
        lines_.push_back({line::nothing, {}, {}, begin, end});
    else if (content.front() == '[' && bracket != content.npos)
        lines_.push_back({line::section, std::string(trim(content.substr(1, bracket - 1))), {}, begin, end});
    else if (equals != content.npos)
        lines_.push_back({line::entry, std::string(trim(content.substr(0, equals))),
                          std::string(trim(content.substr(equals + 1))), begin, end});
    else
        lines_.push_back({line::loose, std::string(content), {}, begin, end});
}

std::span<const profile_text::line> profile_text::find_section(std::string_view name) const {
    const auto is_head = [](const line& each) { return each.kind == line::section; };
    const auto head = std::ranges::find_if(lines_, [&](const line& each) {
        return is_head(each) && equal_ignoring_case(each.name, trim(name));
    });
    if (head == lines_.end()) return {};
    return {head, std::find_if(head + 1, lines_.end(), is_head)};
}

const profile_text::line* profile_text::find(std::string_view section, std::string_view key) const {
    const auto lines = find_section(section);
    const auto found = std::ranges::find_if(lines, [&](const line& each) {
        return each.kind == line::entry && equal_ignoring_case(each.name, trim(key));
    });
    return found == lines.end() ? nullptr : &*found;
}

std::string profile_text::with(std::string_view section, std::string_view key, std::string_view value) const {
    std::string result = bytes_;
    const std::string text = std::string(key) + "=" + std::string(value);
    const auto lines = find_section(section);
    if (const line* old = find(section, key)) {
        result.replace(old->begin, old->end - old->begin, encode(old->name + "=" + std::string(value)));
    } else if (!lines.empty()) {
        // Insert after the last line with content: trailing comments often belong to the next section.
        const auto last = std::find_if(lines.rbegin(), lines.rend(),
                                       [](const line& each) { return each.kind != line::nothing; });
        result.insert(last->end, encode(std::string(line_break_) + text));
    } else {
        if (!lines_.empty() && !bytes_.ends_with(encode("\n"))) result += encode(line_break_);
        for (const std::string& line : {"[" + std::string(section) + "]", text})
            result += encode(line) + encode(line_break_);
    }
    return result;
}

std::string profile_text::encode(std::string_view text) const {
    if (!wide_) return std::string(text);
    const std::u16string wide = to_utf16(text);
    return {reinterpret_cast<const char*>(wide.data()), wide.size() * 2};
}

} // namespace platform
