#include "download/pipes/ftp/ftp_reply_reader.h"

#include <algorithm>

namespace ferrant {
namespace {

constexpr std::size_t code_length = 3;

bool begins_with_code(std::string_view line) {
    const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    return line.size() >= code_length && line[0] >= '1' && line[0] <= '5' && is_digit(line[1]) &&
           is_digit(line[2]);
}

std::uint32_t code_of(std::string_view line) {
    return (line[0] - '0') * 100u + (line[1] - '0') * 10u + (line[2] - '0');
}

} // namespace

ftp_reply_reader::progress ftp_reply_reader::read(std::string_view input) {
    progress result;
    while (!is_broken_ && !result.reply) {
        const std::string_view rest = input.substr(result.consumed);
        const std::size_t length = std::min(rest.find('\n'), rest.size());
        if (consumed_ + length >= max_size) {
            is_broken_ = true;
        } else if (length == rest.size()) {
            break;
        } else {
            result.consumed += length + 1;
            consumed_ += length + 1;
            result.reply = read_line(rest.substr(0, length));
        }
    }
    return result;
}

// A reply of several lines begins with "123-", and ends with the first line that begins with "123 ".
std::optional<ftp_reply> ftp_reply_reader::read_line(std::string_view line) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    const char separator = line.size() > code_length ? line[code_length] : ' ';
    if (open_code_.empty()) {
        is_broken_ = !begins_with_code(line) || (separator != ' ' && separator != '-');
        if (is_broken_) return std::nullopt;
        if (separator == '-') {
            open_code_ = line.substr(0, code_length);
            return std::nullopt;
        }
    } else if (!line.starts_with(open_code_) || separator != ' ') {
        return std::nullopt;
    }
    open_code_.clear();
    return ftp_reply{code_of(line), std::string(line.substr(std::min(code_length + 1, line.size())))};
}

} // namespace ferrant
