#include "sync_engine/state/cache/old_versions.h"

#include "platform/files/real_path.h"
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
    std::string content; // its day and content id
    std::int64_t time;   // in Unix seconds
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
    const std::size_t bar = line.rfind('|' + day + '\\');
    if (id.size() != id_length || hex_encode(hex_decode(id)) != id || bar == line.npos) return std::nullopt;
    const std::string_view kept = line.substr(bar + 1);
    if (!kept.substr(kept.rfind('\\') + 1).starts_with(id + '_')) return std::nullopt;
    return logged_copy{std::string(line.substr(0, bar)), std::string(kept), day + id, time};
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

// Returns 0 unless a plain file lies at this very path, with no link on the way. One that was written to
// since it was kept may hold what somebody has just saved, and does not count either.
std::uint64_t size_of_copy(const std::string& real_root, const logged_copy& copy) {
    const std::string path = real_root + copy.kept;
    const auto info = platform::get_file_info(path);
    if (!info || info->is_directory() || is_left_out(*info) || platform::resolve_links(path) != path)
        return 0;
    return time_to_unix_seconds(time_from_file_time(info->written)) <= copy.time ? info->size : 0;
}

} // namespace

std::vector<old_version> find_old_versions(const file_path& root, const std::vector<file_path>& days) {
    std::vector<logged_copy> copies;
    for (const file_path& day : days) read_log(root.utf8(), day.remove_prefix(root).utf8(), copies);
    std::unordered_map<std::string_view, std::size_t> copies_of;
    for (const logged_copy& copy : copies) ++copies_of[copy.source];

    const std::string real_root = platform::resolve_links(root.utf8()).value_or("");
    // Two lines with one content may mean the same file: one that was taken back, and its name used again.
    std::unordered_set<std::string_view> known_contents;
    std::unordered_map<std::string_view, file_path> newest;
    std::vector<old_version> found;
    for (const logged_copy& copy : std::views::reverse(copies)) {
        if (!known_contents.insert(copy.content).second || copies_of[copy.source] == 1) continue;
        const std::uint64_t size = size_of_copy(real_root, copy);
        if (size == 0) continue; // an empty file is no version to go back to
        const file_path file = file_path::from_utf8(root.utf8() + copy.kept);
        const auto [newer, is_newest] = newest.try_emplace(copy.source, file);
        if (!is_newest) found.push_back({file, newer->second, size});
    }
    std::ranges::reverse(found);
    return found;
}

} // namespace halvesta
