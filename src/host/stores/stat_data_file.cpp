#include "host/stores/stat_data_file.h"

#include "plugin_support/crypto/digest.h"
#include "plugin_support/crypto/seal.h"
#include "plugin_support/text/base64.h"
#include "plugin_support/wire/byte_stream.h"

#include <algorithm>
#include <array>

namespace pindrel {
namespace {

using plugin_support::byte_stream;

std::string digest_of(const void* data, std::size_t length) {
    plugin_support::md5_context hash;
    hash.update(data, length);
    std::array<std::uint8_t, 16> digest;
    hash.final(digest);
    return {digest.begin(), digest.end()};
}

// Appends a string with its length prefix.
void append(std::string& out, std::string_view text) {
    const auto length = static_cast<std::uint32_t>(text.size());
    out.append(reinterpret_cast<const char*>(&length), sizeof length).append(text);
}

bool is_header(std::string_view text) {
    return text.size() >= 2 && text.front() == '[' && text.back() == ']';
}

bool can_be_read_back(const value_section::value_type& entry) {
    return !entry.first.empty() && !is_header(entry.first);
}

value_sections read_entries(byte_stream& in, std::string_view key) {
    const auto read = [&] {
        return plugin_support::open_string(plugin_support::base64_decode(in.read_string_host_order()), key);
    };
    value_sections sections;
    std::string section = "[global]"; // for values before the first header
    while (in.bytes_left() > 0) {
        const std::string text = read();
        if (is_header(text)) {
            section = text.substr(1, text.size() - 2);
            continue;
        }
        if (text.empty()) throw plugin_support::p2p_cmd_exception("a value without a key");
        std::string value = read();
        if (section.find("_once") == section.npos) sections[section][text] = std::move(value);
    }
    return sections;
}

} // namespace

std::string write_stat_data(const value_sections& sections, std::string_view key) {
    std::string entries;
    const auto write = [&](std::string_view text) {
        append(entries, plugin_support::base64_encode(plugin_support::seal_string(text, key)));
    };
    for (const auto& [name, values] : sections) {
        if (std::ranges::none_of(values, can_be_read_back)) continue;
        write("[" + name + "]");
        for (const auto& entry : values) {
            if (!can_be_read_back(entry)) continue;
            write(entry.first);
            write(entry.second);
        }
    }
    std::string bytes;
    append(bytes, digest_of(entries.data(), entries.size()));
    return bytes + entries;
}

std::optional<value_sections> read_stat_data(std::string_view bytes, std::string_view key) {
    try {
        byte_stream in(static_cast<const void*>(bytes.data()), bytes.size());
        const std::string digest = in.read_string_host_order();
        if (!digest.starts_with(digest_of(in.cursor(), in.bytes_left()))) return std::nullopt;
        return read_entries(in, key);
    } catch (const plugin_support::p2p_cmd_exception&) {
        return std::nullopt;
    }
}

} // namespace pindrel
