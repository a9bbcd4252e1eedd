/*
 * Reads and edits text files that consist of sections with keys and values. Nothing is cached:
 * each call reads the whole file and lets profile_text parse it. A write locks out other writers,
 * reads the file again, changes one entry and swaps in a complete new file by renaming, so that
 * readers see either the old content or the new.
 */
#include "platform/profile.h"

#include "platform/descriptor.h"
#include "platform/errno_table.h"
#include "platform/error.h"
#include "platform/path.h"
#include "platform/profile_text.h"

#include <cerrno>
#include <charconv>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <sys/file.h>
#include <sys/stat.h>

namespace platform {
namespace {

// Nothing, with errno set, when the file cannot be read.
std::optional<std::string> read_whole(const std::string& file_name) {
    const unique_descriptor file(open(file_name.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) return std::nullopt;
    std::string content;
    char buffer[16384];
    // Only 0, the end of the file, stops the loop; -1 enters the body, where an interrupted read
    // is tried again.
    while (const ssize_t count = read(file.get(), buffer, sizeof buffer)) {
        if (count > 0)
            content.append(buffer, static_cast<std::size_t>(count));
        else if (errno != EINTR)
            return std::nullopt;
    }
    return content;
}

// A write may take only part of the content, so the loop goes on with the rest. The fsync comes
// before the caller's rename, so that a crash does not leave the file's name on content that never
// reached the disk.
bool write_whole(int file, std::string_view content) {
    while (!content.empty()) {
        const ssize_t count = write(file, content.data(), content.size());
        if (count >= 0)
            content.remove_prefix(static_cast<std::size_t>(count));
        else if (errno != EINTR)
            return false;
    }
    return fsync(file) == 0;
}

// Gives a new file the mode of the old one, and its owner where we may.
bool take_after(const std::string& old_name, int file) {
    struct stat old;
    // With no old file there is nothing to copy, and the new one keeps the owner-only mode from
    // mkostemp.
    if (stat(old_name.c_str(), &old) != 0) return errno == ENOENT;
    // The owner goes first, because changing it can clear the set-id bits that fchmod then
    // restores.
    return (fchown(file, old.st_uid, old.st_gid) == 0 || errno == EPERM) &&
           fchmod(file, old.st_mode & 07777) == 0;
}

// Whoever has the old file open keeps it. What did not exist before is for its maker alone.
bool replace_whole(const std::string& file_name, std::string_view content) {
    // The temporary file is in the same folder because rename cannot cross file systems. mkostemp
    // writes the actual name into this string.
    std::string beside = file_name + ".XXXXXX";
    const unique_descriptor file(mkostemp(beside.data(), O_CLOEXEC));
    if (!file) return fail_with_file_error();
    if (take_after(file_name, file.get()) && write_whole(file.get(), content) &&
        rename(beside.c_str(), file_name.c_str()) == 0)
        return true;
    // Must come before unlink, which may overwrite errno.
    fail_with_file_error();
    unlink(beside.c_str());
    return false;
}

// Where a chain of symbolic links ends, whether or not there is a file.
std::filesystem::path follow_links(std::filesystem::path file) {
    // Without this, the rename would replace the link itself by a plain file. A relative target
    // counts from the link's folder: /a/x pointing to ../b/y gives /a/../b/y. An absolute target
    // replaces the whole path. The limit of 40 ends circular links.
    std::error_code error;
    for (int links = 0; links < 40 && is_symlink(file, error); ++links)
        file = file.parent_path() / read_symlink(file, error);
    return file;
}

// Writers take turns: the threads of this process, and other processes where the file system lets us lock a
// folder.
class write_turn {
public:
    // The folder is locked, not the file, because each replacement puts a different file under the
    // name. If the folder cannot be opened or locked, the mutex alone still orders this process's
    // threads.
    explicit write_turn(const std::filesystem::path& folder)
        : hold_(writing_), folder_(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
        while (flock(folder_.get(), LOCK_EX) != 0 && errno == EINTR) {
        }
    }

private:
    static inline std::mutex writing_;
    // Declared before the descriptor, so the mutex is taken first and released last.
    std::scoped_lock<std::mutex> hold_;
    unique_descriptor folder_;
};

std::optional<profile_text> load(std::string_view path) {
    const auto native = native_path(path);
    if (!native) return std::nullopt;
    auto content = read_whole(*native);
    if (content) return profile_text(std::move(*content));
    fail_with_file_error();
    return std::nullopt;
}

// Removes one matching pair; a lone quote or a mixed pair stays.
std::string_view without_quotes(std::string_view value) {
    const bool quoted =
        value.size() >= 2 && value.front() == value.back() && (value.front() == '"' || value.front() == '\'');
    return quoted ? value.substr(1, value.size() - 2) : value;
}

// The limit counts bytes. Cutting "aé" (61 C3 A9) to 2 would split the é, so the loop steps back
// to 1 and "a" remains.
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
        // Quotes around a value are not removed here, unlike in read_profile.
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
    // A value that does not start with a number gives 0, not `if_missing`; "12abc" gives 12.
    std::int64_t number = 0;
    std::from_chars(value->data(), value->data() + value->size(), number);
    // 4294967295 comes back as -1.
    return static_cast<std::int32_t>(number); // unsigned numbers are stored here, too
}

bool write_profile(std::string_view path, std::string_view section, std::string_view key,
                   std::string_view value) {
    for (const std::string_view text : {section, key, value}) {
        // The explicit length keeps the null character in the set. A line break in any of the
        // texts would add lines of its own to the file.
        if (text.find_first_of(std::string_view("\r\n\0", 3)) == text.npos) continue;
        set_last_error(invalid_parameter);
        return false;
    }
    const auto native = native_path(path);
    if (!native) return false;
    const std::filesystem::path file = follow_links(*native);

    // Taken before reading, or a change that another writer makes in between would be lost.
    const write_turn turn(file.parent_path());
    auto content = read_whole(file);
    if (!content && errno != ENOENT) return fail_with_file_error(); // never replace what we could not read
    const profile_text old(std::move(content).value_or(std::string()));
    const std::string changed = old.with(section, key, value);
    // An unchanged profile is not written at all.
    return changed == old.bytes() || replace_whole(file, changed);
}

} // namespace platform
