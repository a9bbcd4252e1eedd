#include "host/stores/peer_conf.h"

#include "host/stores/profile_entry.h"
#include "plugin_support/com/singleton.h"
#include "plugin_support/files/folders.h"
#include "plugin_support/text/text_tools.h"

namespace pindrel {
namespace {

bool is_one_line(std::string_view text) {
    return text.find_first_of("\r\n") == text.npos;
}

bool is_plain_key(std::string_view text) {
    return is_one_line(text) && !text.starts_with('[') && text.find('=') == text.npos;
}

} // namespace

peer_conf::peer_conf()
    : peer_conf(plugin_support::get_app_data_dir(/*create=*/true, /*common=*/true) + "pconf.ini",
                *plugin_support::singleton_use<setting>()) {}

// Changing the salt makes the stored values unreadable.
peer_conf::peer_conf(std::string file, const setting& settings)
    : signed_store(
          {std::move(file), "_sig", settings.get_string("peer_conf", "signature_salt", "N5cJ9hKs2pWd7GtA")}) {
    load();
}

std::string peer_conf::encode(const value_sections& sections) const {
    std::string text;
    for (const auto& [name, values] : sections) {
        if (!is_one_line(name)) continue;
        text += "[" + name + "]\r\n";
        for (const auto& [key, value] : values)
            if (is_plain_key(key) && is_one_line(value)) text += key + "=" + value + "\r\n";
        text += "\r\n";
    }
    return text;
}

// Parsed by hand: the profile functions trim values and ignore the case of names, which would break
// signatures.
std::optional<value_sections> peer_conf::decode(std::string_view bytes) const {
    value_sections sections;
    value_section* current = nullptr;
    std::vector<std::string> lines;
    plugin_support::split_string(bytes, '\n', lines);
    for (std::string_view line : lines) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (line.starts_with('[') && line.ends_with(']')) {
            current = &sections[std::string(line.substr(1, line.size() - 2))];
        } else if (current && !line.empty()) {
            const profile_entry entry(line);
            current->insert_or_assign(std::string(entry.key), entry.value);
        }
    }
    return sections;
}

} // namespace pindrel
