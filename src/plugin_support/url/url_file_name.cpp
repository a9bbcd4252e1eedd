#include "plugin_support/url/url_file_name.h"

#include "platform/text/text.h"
#include "plugin_support/text/charset.h"
#include "plugin_support/text/text_tools.h"
#include "plugin_support/url/url_codec.h"
#include "plugin_support/url/url_record.h"

#include <algorithm>
#include <cctype>

namespace plugin_support {
namespace {

constexpr std::string_view download_exts[] = {".msi",  ".asf", ".avi",  ".exe", ".iso", ".mp3",
                                              ".mpeg", ".mpg", ".mpga", ".ra",  ".rar", ".rm",
                                              ".rmvb", ".tar", ".wma",  ".wmp", ".wmv", ".zip"};

bool is_forbidden(char c) {
    return (c >= 0 && c < ' ') || std::string_view("\\/:*?\"<>|").find(c) != std::string_view::npos;
}

// Returns the URL decoded and in UTF-8, whatever the server's encoding: file names must be UTF-8.
std::string decode_to_utf8(std::string_view url) {
    std::string text = url_normalize_path(url);
    trim_right_blanks(text);
    return platform::to_utf8(platform::to_utf16(to_utf8(text)));
}

// Returns the text after the last separator, including the query but not its further arguments.
std::string_view last_segment(std::string_view url) {
    const std::size_t separator = find_last_path_separator(url);
    if (separator == url.npos) return url;
    const std::string_view segment = url.substr(separator + 1);
    return url.find('?') == url.npos ? segment : segment.substr(0, segment.find('&'));
}

// Returns a file name within the segment that ends in the given extension.
std::string_view find_name_with(std::string_view ext, std::string_view segment) {
    const auto ends_name = [&](std::size_t at) {
        return at == segment.size() || segment[at] == ',' ||
               std::isspace(static_cast<unsigned char>(segment[at]));
    };
    const auto belongs_to_name = [](char c) { return (c >= 0 && std::isalnum(c)) || c == '$' || c == '-'; };
    for (std::size_t dot = segment.find(ext); dot != segment.npos; dot = segment.find(ext, dot + 1)) {
        const std::size_t end = dot + ext.size();
        std::size_t begin = dot;
        while (begin > 0 && belongs_to_name(segment[begin - 1])) --begin;
        if (begin < dot && ends_name(end)) return segment.substr(begin, end - begin);
    }
    return {};
}

} // namespace

std::string get_file_name_from_url(std::string_view url) {
    const std::string text = decode_to_utf8(url);
    const std::string_view segment = last_segment(text);
    const auto begin = std::ranges::find_if_not(segment, is_forbidden);
    const std::string name(begin, std::find_if(begin, segment.end(), is_forbidden));
    if (name.find_first_not_of('.') == name.npos) return "index.html";

    constexpr std::size_t max_name_to_extend = 1024;
    if (name.find('.') != name.npos || name.size() >= max_name_to_extend) return name;
    for (const std::string_view ext : download_exts)
        for (const std::string& spelled : {std::string(ext), to_upper(ext)})
            if (const auto found = find_name_with(spelled, segment); !found.empty())
                return std::string(found);
    return name;
}

} // namespace plugin_support
