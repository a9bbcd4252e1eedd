/*
 * Translates between drive paths and Linux paths as text, and finds well-known folders. Both
 * directions rebuild a path name by name in append_names, so ".", ".." and repeated separators
 * vanish in the same way. normalize checks a drive path, settles its drive, puts the current
 * folder before a relative path and writes either form. from_native_path goes the other way and
 * chooses the drive by comparing with the home folder, which is determined once per process.
 */
#include "platform/files/path.h"

#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/internal/native_place.h"
#include "platform/text/text.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <memory>
#include <pwd.h>
#include <vector>

namespace platform {
namespace {

// Counted in characters by is_too_long, whereas the limit for a single name is in bytes, as on
// Linux.
constexpr std::size_t max_path_characters = 32767;
constexpr std::size_t max_name_bytes = 255;

using c_string = std::unique_ptr<char, decltype(&std::free)>;

std::nullopt_t fail_with(error_code reason) {
    set_last_error(reason);
    return std::nullopt;
}

bool is_separator(char c) {
    return c == '\\' || c == '/';
}

std::string without_end_separators(std::string text) {
    // Text made up of separators alone becomes empty: npos + 1 is 0. So a home folder of "/" is
    // kept as "", and a name can be added as "/name" without doubling the separator.
    text.erase(text.find_last_not_of('/') + 1);
    return text;
}

std::string read_home_folder() {
    if (const char* home = std::getenv("HOME"); home && *home == '/') return home;
    std::vector<char> buffer(4096);
    passwd entry{};
    passwd* found = nullptr;
    while (getpwuid_r(getuid(), &entry, buffer.data(), buffer.size(), &found) == ERANGE)
        buffer.resize(buffer.size() * 2);
    return found && found->pw_dir ? found->pw_dir : "/";
}

// The folder that `C:` maps to, without a trailing separator; fixed for the life of the process. `real_path`
// is the same folder as the kernel reports it, with symbolic links resolved.
struct home_folder {
    // Must stay declared before real_path, which starts as a copy of it and keeps that value if
    // realpath fails.
    std::string path = without_end_separators(read_home_folder());
    std::string real_path = path;

    home_folder() {
        const c_string real(realpath(path.c_str(), nullptr), std::free);
        if (real) real_path = without_end_separators(real.get());
    }
};

const home_folder& home() {
    // Never destroyed: threads may still run while the process exits.
    static const home_folder& found = *new home_folder;
    return found;
}

// Appends components to a root, which ".." never leaves. Returns false if a name is too long.
bool append_names(std::string& path, std::size_t root_size, std::string_view names, char separator) {
    while (!names.empty()) {
        const auto end = std::find_if(names.begin(), names.end(), is_separator);
        const std::string_view name(names.begin(), end);
        if (name.size() > max_name_bytes) return false;
        if (name == "..") {
            if (path.size() > root_size) path.erase(path.rfind(separator));
        } else if (!name.empty() && name != ".") {
            (path += separator) += name;
        }
        // The last name has no separator after it, so the step of one more byte is capped at what
        // is left.
        names.remove_prefix(std::min(names.size(), name.size() + 1));
    }
    return true;
}

bool is_too_long(std::string_view path) {
    const auto begins_character = [](char c) { return (c & 0xC0) != 0x80; };
    // There are never more characters than bytes, so the count is needed only for long texts.
    // UTF-8 continuation bytes, 10xxxxxx, are not counted.
    return path.size() > max_path_characters &&
           std::count_if(path.begin(), path.end(), begins_character) > std::ptrdiff_t{max_path_characters};
}

enum class form { ours, native };

// The native root of Z: is empty, because the first name brings its own "/". normalize adds the
// separator if no name follows.
std::string drive_root(char drive, form wanted) {
    if (wanted == form::ours) return {drive, ':'};
    return drive == 'C' ? home().path : std::string();
}

// Returns why the text is not a valid path, or no_error.
error_code validate(std::string_view path) {
    const bool has_network_root = path.size() > 1 && is_separator(path[0]) && is_separator(path[1]);
    if (path.empty() || has_network_root) return path_not_found;
    if (path.find('\0') != path.npos || !is_utf8(path)) return invalid_name;
    return is_too_long(path) ? name_too_long : no_error;
}

std::optional<std::string> normalize(std::string_view path, form wanted) {
    if (const error_code fault = validate(path)) return fail_with(fault);
    char drive = 0;
    if (path.size() > 1 && path[1] == ':') {
        // Clearing this bit turns "c" (0x63) into "C" (0x43). No other byte than the two cases of
        // each letter passes the next check.
        drive = path[0] & ~0x20; // to upper case
        if (drive != 'C' && drive != 'Z') return fail_with(path_not_found);
        path.remove_prefix(2);
    }
    std::string start; // the current folder without its drive, for a relative path
    // Tested after the drive is removed, so "C:a.txt" and a bare "C:" are relative too.
    const bool relative = path.empty() || !is_separator(path[0]);
    if (!drive || relative) {
        const auto current = find_folder(known_folder::current);
        if (!current) return std::nullopt;
        if (!drive) drive = current->front();
        // With the current folder C:\a\b, "..\x" becomes C:\a\x, and "\x" becomes C:\x as it needs
        // just the drive. "Z:x" becomes Z:\x, since the current folder lies on another drive.
        // find_folder must not come back here with a relative path, or the two would call each
        // other endlessly.
        if (relative && drive == current->front()) start = current->substr(2);
    }

    const char separator = wanted == form::ours ? '\\' : '/';
    std::string written = drive_root(drive, wanted);
    const std::size_t root_size = written.size();
    written.reserve(root_size + start.size() + path.size() + 2);
    if (!append_names(written, root_size, start, separator) ||
        !append_names(written, root_size, path, separator))
        return fail_with(name_too_long);
    // A bare root needs its separator: "C:" becomes "C:\", and an empty native root "/". A native
    // home folder such as /home/u stays as it is.
    if (written.size() == root_size && (wanted == form::ours || written.empty())) written += separator;
    return written;
}

// Returns the rest of the path after `root`, or nullopt if it is not inside `root`.
std::optional<std::string_view> below(std::string_view root, std::string_view path) {
    if (!path.starts_with(root)) return std::nullopt;
    path.remove_prefix(root.size());
    // The match must end where a name ends: /home/al does not contain /home/alice. An empty root
    // contains every absolute path.
    if (!path.empty() && path[0] != '/') return std::nullopt;
    return path;
}

// Returns the folder named by an environment variable, or `otherwise` if that is unset or relative.
std::string folder_from_environment(const char* variable, std::string otherwise) {
    const char* set = std::getenv(variable);
    return set && *set == '/' ? set : otherwise;
}

std::optional<std::string> application_data(const char* variable, const char* below_home,
                                            const char* subfolder = "") {
    // The subfolder is added to the variable's folder as well as to the default one: with
    // XDG_DATA_HOME=/srv/d, common_data is /srv/d/norvek.
    auto path = from_native_path(folder_from_environment(variable, home().path + below_home) + subfolder);
    if (path && !create_directory_tree(*path, folder_access::owner_only)) return std::nullopt;
    return path;
}

std::optional<std::string> current_folder() {
    // With a null buffer, getcwd allocates one of the needed size, which the caller has to free.
    const c_string native(getcwd(nullptr, 0), std::free);
    if (!native || *native != '/')
        return fail_with(path_not_found); // it was removed, or lies outside our root
    return from_native_path(native.get());
}

} // namespace

std::optional<std::string> full_path(std::string_view path) {
    return normalize(path, form::ours);
}

std::optional<std::string> to_native_text(std::string_view path) {
    return normalize(path, form::native);
}

std::optional<std::string> native_path(std::string_view path) {
    const auto place = locate(path);
    if (!place) return std::nullopt;
    // A name relative to an open folder means nothing without that descriptor, so it cannot be
    // handed out as a path.
    if (place->folder() != AT_FDCWD) return fail_with(name_too_long);
    return place->name();
}

std::optional<std::string> from_native_path(std::string_view native) {
    if (native.empty() || native[0] != '/') return fail_with(path_not_found);
    // A backslash is legal in a Linux name, but append_names would split there and turn one name
    // into two.
    if (native.find('\\') != native.npos || !is_utf8(native)) return fail_with(invalid_name);
    auto names = below(home().path, native);
    // getcwd reports resolved paths. If the home folder /home/u is a link to /data/u, then
    // /data/u/x is still found to be C:\x. What matches neither spelling goes under Z: with its
    // whole path.
    if (!names) names = below(home().real_path, native);
    std::string path = names ? "C:" : "Z:";
    if (!append_names(path, path.size(), names.value_or(native), '\\')) return fail_with(name_too_long);
    if (path.size() == 2) path += '\\';
    return path;
}

std::optional<std::string> find_folder(known_folder which) {
    switch (which) {
    case known_folder::user_data: return application_data("XDG_CONFIG_HOME", "/.config");
    case known_folder::common_data: return application_data("XDG_DATA_HOME", "/.local/share", "/norvek");
    case known_folder::desktop_data: return application_data("XDG_DATA_HOME", "/.local/share");
    case known_folder::temporary: return from_native_path(folder_from_environment("TMPDIR", "/tmp"));
    case known_folder::current: return current_folder();
    }
    // Reached only with a value outside the enumeration.
    return fail_with(invalid_parameter);
}

} // namespace platform
