#include "platform/desktop/desktop_entry.h"

#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "platform/files/path.h"
#include "platform/files/whole_file.h"
#include "platform/process/start_program.h"
#include "platform/settings/internal/profile_text.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <optional>
#include <unistd.h>

namespace platform {
namespace {

constexpr std::string_view group = "Desktop Entry";

// The keys by which users disable an entry. GNOME has one of its own.
constexpr struct {
    std::string_view key, disabled, enabled;
} switches[] = {{"Hidden", "true", "false"}, {"X-GNOME-Autostart-enabled", "false", "true"}};

std::optional<std::string> path_of(entry_folder which, std::string_view file_name) {
    static constexpr struct {
        known_folder base;
        std::string_view below;
    } places[] = {
        {known_folder::user_data, "\\autostart\\"},
        {known_folder::desktop_data, "\\Thunar\\sendto\\"},
        {known_folder::desktop_data, "\\applications\\"},
    };
    const auto& [base, below] = places[static_cast<int>(which)];
    auto path = find_folder(base);
    if (path) path->append(below).append(file_name);
    return path;
}

// Escapes a value as all keys need it.
std::string escaped(std::string_view value) {
    std::string text;
    for (const char c : value) {
        switch (c) {
        case '\\': text += "\\\\"; break;
        case '\n': text += "\\n"; break;
        case '\r': text += "\\r"; break;
        case '\t': text += "\\t"; break;
        default: text += c;
        }
    }
    return text;
}

// Quotes a word of a command line. This comes before the escaping.
std::string quoted_word(std::string_view word) {
    std::string text;
    for (const char c : word) {
        if (c == '%') text += '%'; // a single one would begin a placeholder
        if (c == '"' || c == '`' || c == '$' || c == '\\') text += '\\';
        text += c;
    }
    const bool is_plain = !word.empty() && word.find_first_of(" \t\r\n\"'\\><~|&;$*?#()`") == word.npos;
    return is_plain ? text : '"' + text + '"';
}

std::string command_line(const desktop_entry& entry) {
    std::string line;
    // GLib looks for the first word without reading "%%" as "%". So a program with such a path must not be
    // the first; `nice` runs it as it is, while `env` would take a path with "=" for a variable.
    if (entry.command.front().find('%') != std::string::npos) line = "nice -n 0 ";
    for (const std::string& word : entry.command) line += quoted_word(word) + ' ';
    if (entry.takes_files) return line + "%F";
    line.pop_back();
    return line;
}

std::string with_entry(const std::string& old, const desktop_entry& entry) {
    profile_text file(old.empty() ? "[" + std::string(group) + "]\n" : old);
    const auto set = [&](std::string_view key, std::string_view value) {
        file = profile_text(file.with(group, key, escaped(value)));
    };
    set("Type", "Application");
    set("Name", entry.name);
    set("Icon", entry.icon);
    set("Exec", command_line(entry));
    if (!entry.categories.empty()) set("Categories", entry.categories);
    for (const auto& each : switches)
        if (file.find(group, each.key)) set(each.key, each.enabled);
    return file.bytes();
}

bool write_entry(const std::string& path, const desktop_entry& entry) {
    return change_whole_file(path, [&](const std::string& old) { return with_entry(old, entry); });
}

// XFCE warns of an icon unless its SHA-256 is among what the desktop keeps about the file. Setting that is
// left to run on, since it can hang.
void add_checksum(const std::string& file) {
    constexpr std::uint32_t max_wait = 5000; // ms
    constexpr std::size_t digits = 64;
    const auto sum = run_program("sha256sum", std::array{std::string("--zero"), file}, max_wait);
    if (!sum || sum->exit_code != 0) return;
    start_program("gio", std::array{std::string("set"), file, std::string("metadata::xfce-exe-checksum"),
                                    sum->output.substr(0, digits)});
}

} // namespace

bool write_desktop_entry(entry_folder folder, std::string_view file_name, const desktop_entry& entry) {
    const auto path = path_of(folder, file_name);
    return path && create_directory_tree(path->substr(0, path->rfind('\\')), folder_access::owner_only) &&
           write_entry(*path, entry);
}

bool write_desktop_icon(const std::string& file, const desktop_entry& entry) {
    const auto path = from_native_path(file);
    if (!path || !write_entry(*path, entry)) return false;
    std::error_code fault;
    permissions(std::filesystem::path(file), std::filesystem::perms::owner_exec,
                std::filesystem::perm_options::add, fault);
    add_checksum(file);
    return !fault;
}

bool remove_desktop_entry(entry_folder folder, std::string_view file_name) {
    const auto path = path_of(folder, file_name);
    if (!path) return false;
    const auto file = get_file_info(*path);
    if (!file) return last_error() == file_not_found || last_error() == path_not_found;
    if (!file->is_link()) return delete_file(*path);
    return change_whole_file(*path, [](const std::string& old) {
        return old.empty() ? old : profile_text(old).with(group, switches[0].key, switches[0].disabled);
    });
}

bool is_desktop_entry_enabled(entry_folder folder, std::string_view file_name) {
    const auto path = path_of(folder, file_name);
    const auto text = path ? read_whole_file(*path) : std::nullopt;
    if (!text) return false;
    const profile_text file(*text);
    return std::ranges::none_of(switches, [&](const auto& each) {
        const auto* const line = file.find(group, each.key);
        return line && line->value == each.disabled;
    });
}

std::string command_of_desktop_entry(entry_folder folder, std::string_view file_name) {
    const auto path = path_of(folder, file_name);
    const auto text = path ? read_whole_file(*path) : std::nullopt;
    if (!text) return {};
    const profile_text file(*text);
    const auto* const line = file.find(group, "Exec");
    return line ? std::string(line->value) : "";
}

std::string launcher_of(const std::string& program) {
    const std::filesystem::path script = std::filesystem::path(program).replace_filename("norvek-launcher");
    std::error_code ignored;
    const bool is_usable = is_regular_file(script, ignored) && access(script.c_str(), X_OK) == 0;
    return is_usable ? script.string() : program;
}

} // namespace platform
