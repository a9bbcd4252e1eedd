#include "framework/dns/hosts_file.h"

#include "plugin_support/machine/address_text.h"

#include <algorithm>

namespace framework {
namespace {

constexpr std::size_t max_line_length = 1023; // the rest of a longer line is ignored

std::string_view next_field(std::string_view& line) {
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
    const std::string_view field = line.substr(0, line.find_first_of(" \t"));
    line.remove_prefix(field.size());
    return field;
}

bool is_host_name(std::string_view text) {
    return std::ranges::all_of(text, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
               c == '.' || c == '_';
    });
}

} // namespace

// A carriage return is part of a line ending; a lone one ends the file.
hosts_file::hosts_file(std::string_view text) {
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
        text.remove_prefix(line.size());
        if (text.starts_with('\r')) {
            text.remove_prefix(1);
            if (!text.starts_with('\r') && !text.starts_with('\n')) return;
        }
        if (!text.empty()) text.remove_prefix(1);
        parse_line(line.substr(0, max_line_length));
    }
}

void hosts_file::parse_line(std::string_view line) {
    line = line.substr(0, line.find('#'));
    const std::string address(next_field(line));
    if (plugin_support::string_to_ipv4(address) == INADDR_NONE) return;
    for (std::string_view name = next_field(line); !name.empty(); name = next_field(line))
        if (is_host_name(name)) names_.try_emplace(std::string(name), address);
}

const std::string* hosts_file::lookup(const std::string& name) const {
    const auto found = names_.find(name);
    return found == names_.end() ? nullptr : &found->second;
}

} // namespace framework
