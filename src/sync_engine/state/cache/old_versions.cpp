#include "sync_engine/state/cache/old_versions.h"

#include "platform/files/whole_file.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/state/changes/disk_view.h"

#include <algorithm>
#include <optional>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

namespace halvesta {
namespace {

constexpr std::size_t id_length = 40; // in hexadecimal digits

struct logged_copy {
    std::string source; // both relative to the root
    std::string kept;
    std::string content;               // its day and content id
    std::int64_t time;                 // in Unix seconds
    std::optional<std::uint64_t> size; // once it has been looked up
};

std::string_view take_last_field(std::string_view& line) {
    const std::size_t bar = line.rfind('|');
    const std::string_view field = line.substr(bar + 1);
    line = line.substr(0, bar == line.npos ? 0 : bar);
    return field;
}

// Reads "source|kept|content id|time|seconds". Names may contain the separator.
std::optional<logged_copy> parse_line(std::string_view line, const std::string& day) {
    std::int64_t time = 0;
    if (!string_to_int64(take_last_field(line), time)) return std::nullopt;
    take_last_field(line);
    const std::string id(take_last_field(line));
    if (id.size() != id_length || hex_encode(hex_decode(id)) != id) return std::nullopt;
    const std::string folder = day + '\\' + cache_subfolder(id) + '\\';
    const std::size_t bar = line.rfind('|' + folder + id + '_');
    if (bar == line.npos || line.rfind('\\') != bar + folder.size()) return std::nullopt;
    return logged_copy{
        std::string(line.substr(0, bar)), std::string(line.substr(bar + 1)), day + id, time, {}};
}

void read_log(const std::string& root, const std::string& day, std::vector<logged_copy>& copies) {
    const auto log = platform::read_whole_file(root + day + "\\cache.log");
    if (!log) return;
    bool is_whole = true;
    for (const auto part : std::views::split(*log, std::string_view("\r\n"))) {
        auto copy = parse_line({part.begin(), part.end()}, day);
        // What follows half a line may be the rest of a path with a line break.
        if (std::exchange(is_whole, copy.has_value()) && copy) copies.push_back(std::move(*copy));
    }
}

file_path path_of(const sync_folder& folder, const logged_copy& copy) {
    return file_path::from_utf8(folder.root().utf8() + copy.kept);
}

// Returns 0 unless a plain file lies there. One that was written to since it was kept may hold what somebody
// has just saved, and does not count either. Nor does an empty one: it is no version to go back to.
std::uint64_t size_of_copy(const sync_folder& folder, logged_copy& copy) {
    if (copy.size) return *copy.size;
    const auto info = platform::get_file_info(folder.without_links(path_of(folder, copy)));
    const bool counts = info && !info->is_directory() && !is_left_out(*info) &&
                        time_to_unix_seconds(time_from_file_time(info->written)) <= copy.time;
    return copy.size.emplace(counts ? info->size : 0);
}

} // namespace

std::string cache_subfolder(std::string_view id) {
    return std::string(id.substr(0, 2)) + '\\' + std::string(id.substr(id.size() - 2));
}

std::vector<old_version> find_old_versions(const sync_folder& folder, const std::vector<file_path>& days,
                                           std::uint64_t bytes) {
    const file_path& root = folder.root();
    std::vector<logged_copy> copies;
    for (const file_path& day : days) read_log(root.utf8(), day.remove_prefix(root).utf8(), copies);

    // Two lines with one content may mean the same file: one that was taken back, and its name used again.
    std::unordered_set<std::string_view> known_contents;
    std::vector<logged_copy*> counted;
    for (logged_copy& copy : std::views::reverse(copies))
        if (known_contents.insert(copy.content).second) counted.push_back(&copy);
    std::ranges::reverse(counted);
    std::unordered_map<std::string_view, std::vector<logged_copy*>> versions_of;
    for (logged_copy* const copy : counted) versions_of[copy->source].push_back(copy);

    // Looking at a file takes far longer than reading its line.
    std::vector<old_version> found;
    for (logged_copy* const copy : counted) {
        if (bytes == 0) break;
        std::vector<logged_copy*>& versions = versions_of[copy->source];
        // The oldest one stays in the list, since all of them may be gone.
        while (versions.size() > 1 && versions.back() != copy && size_of_copy(folder, *versions.back()) == 0)
            versions.pop_back();
        if (versions.back() == copy) continue;
        const std::uint64_t size = size_of_copy(folder, *copy);
        if (size == 0) continue;
        found.push_back({path_of(folder, *copy), path_of(folder, *versions.back()), size});
        bytes -= std::min(bytes, size);
    }
    return found;
}

} // namespace halvesta
