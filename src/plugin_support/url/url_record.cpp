#include "plugin_support/url/url_record.h"

#include "platform/text/text.h"
#include "plugin_support/url/url_codec.h"

#include <algorithm>
#include <charconv>
#include <tuple>

namespace plugin_support {
namespace {

struct protocol_row {
    std::string_view scheme;
    int protocol;
    std::uint32_t port;
};

constexpr protocol_row protocols[] = {
    {"http://", protocol_http, 80},    {"ftp://", protocol_ftp, 21},      {"mms://", protocol_mms, 1755},
    {"https://", protocol_https, 443}, {"mmst://", protocol_mmst, 1755},  {"peer://", protocol_peer, 3077},
    {"rtsp://", protocol_rtsp, 554},   {"rtspt://", protocol_rtspt, 554}, {"ftps://", protocol_ftps, 21},
    {"", protocol_other, 80},
};
constexpr const protocol_row* any_other = std::end(protocols) - 1;

constexpr std::string_view generic_labels[] = {"com", "net",  "org",  "edu",  "gov", "arpa",   "int",
                                               "biz", "coop", "info", "aero", "pro", "museum", "name"};

bool is_generic_second_level_label(std::string_view label) {
    return std::ranges::count(generic_labels, std::string_view(platform::to_lower(label)));
}

constexpr std::string_view blanks = " \t";

template <class Record>
auto parts(Record& url) {
    return std::tie(url.scheme, url.user, url.password, url.host, url.port, url.path);
}

enum class login { show, hide };

std::string print(const url_record& url, login how, std::string_view path) {
    if (url.is_empty()) return {};
    std::string text = url.scheme;
    if (how == login::show && !(url.user.empty() && url.password.empty()))
        text += url_encode_reserved(url.user) + ':' + url_encode_reserved(url.password) + '@';
    text += url.host;
    if (url.port != url.default_port()) text += ':' + std::to_string(url.port);
    return text.append(path);
}

std::string print_normalized(const url_record& url, login how) {
    std::string text = print(url, how, url_normalize_path(url.path));
    trim_right_blanks(text);
    return text;
}

// Removes "user:password@" from the authority and stores it in `out`.
void parse_login(std::string_view& authority, url_record& out) {
    const std::size_t at = authority.rfind('@');
    if (at == authority.npos) return;
    const std::string_view login = authority.substr(0, at);
    const std::size_t colon = std::min(login.find(':'), login.size());
    out.user = url_decode(login.substr(0, colon));
    out.password = url_decode(login.substr(std::min(colon + 1, login.size())));
    authority.remove_prefix(at + 1);
}

bool parse_host(std::string_view authority, url_record& out) {
    const std::size_t colon = authority.find(':');
    out.host = authority.substr(0, colon);
    out.port = out.default_port();
    if (colon == authority.npos) return true;
    const std::string_view digits = authority.substr(colon + 1);
    if (digits.find_first_not_of("0123456789") != digits.npos) return false;
    out.port = 0;
    const auto error = std::from_chars(digits.begin(), digits.end(), out.port).ec;
    if (error == std::errc::result_out_of_range) out.port = ~0u;
    return true;
}

} // namespace

int get_url_protocol(std::string_view scheme) {
    const std::string lower = platform::to_lower(scheme);
    return std::ranges::find(protocols, any_other, std::string_view(lower), &protocol_row::scheme)->protocol;
}

std::uint32_t default_port_of_protocol(int protocol) {
    return std::ranges::find(protocols, any_other, protocol, &protocol_row::protocol)->port;
}

url_record& url_record::operator=(const url_record& other) {
    if (this == &other) return *this;
    full_text.clear();
    parts(*this) = parts(other);
    return *this;
}

bool url_record::operator==(const url_record& other) const {
    return parts(*this) == parts(other);
}

std::string url_record::to_string() const {
    return print(*this, login::show, path);
}

std::string url_record::to_string_no_user() const {
    return print(*this, login::hide, path);
}

std::string url_record::to_normalized_string() const {
    return print_normalized(*this, login::show);
}

std::string url_record::to_normalized_string_no_user() const {
    return print_normalized(*this, login::hide);
}

std::string url_record::file_part() const {
    return path.substr(find_last_path_separator(path) + 1);
}

std::string url_record::path_without_file() const {
    const std::size_t separator = find_last_path_separator(path);
    return separator == path.npos ? "" : path.substr(0, separator);
}

url_record url_record::without_file() const {
    url_record folder = *this;
    folder.path = path_without_file();
    return folder;
}

std::string url_record::domain() const {
    const std::size_t last = host.rfind('.');
    if (last == host.npos || last == 0 || last == host.size() - 1) return host;
    const std::size_t second = host.rfind('.', last - 1);
    if (second == host.npos) return host;
    const std::string_view labels(host);
    if (is_generic_second_level_label(labels.substr(last + 1)) ||
        !is_generic_second_level_label(labels.substr(second + 1, last - second - 1)))
        return host.substr(second + 1);
    const std::size_t third = second == 0 ? host.npos : host.rfind('.', second - 1);
    return host.substr(third + 1);
}

bool parse_url(std::string_view text, url_record& out) {
    url_record parsed;
    if (!text.empty()) {
        text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
        const std::size_t colon = text.find("://");
        if (colon == text.npos || colon == 0) return false;
        const std::size_t begin = colon + 3;
        const std::size_t end = std::min(text.find('/', begin), text.size());
        std::string_view authority = text.substr(begin, end - begin);
        if (authority.empty()) return false;
        parsed.scheme = text.substr(0, begin);
        parse_login(authority, parsed);
        if (!parse_host(authority, parsed)) return false;
        parsed.path = end == text.size() ? "/" : text.substr(end, text.find('#', end) - end);
    }
    out = parsed;
    return true;
}

std::size_t find_last_path_separator(std::string_view text) {
    const bool holds_url = text.find("url=") != text.npos;
    return text.find_last_of("/\\", holds_url ? text.npos : text.find('?'));
}

void trim_left_blanks(std::string& text) {
    text.erase(0, text.find_first_not_of(blanks));
}

void trim_right_blanks(std::string& text) {
    text.erase(text.find_last_not_of(blanks) + 1);
}

} // namespace plugin_support
