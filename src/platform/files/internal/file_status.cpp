/*
 * Turns statx results into file_info and converts times both ways between Unix time and file_time.
 * Look-ups by path and by open folder both end in to_file_info; follow_link comes first where a
 * link may be replaced by its target. get_file_info reuses the status that locate has already
 * taken instead of asking the kernel again.
 */
#include "platform/files/internal/file_status.h"

#include "platform/error.h"
#include "platform/files/internal/folder_key.h"
#include "platform/files/internal/native_place.h"
#include "platform/files/path.h"

#include <sys/xattr.h>

namespace platform {
namespace {

bool is_hidden(std::string_view path) {
    const std::string_view name = last_name(path);
    return name.starts_with('.') && name != "." && name != "..";
}

// Some file systems report the start of 1970 where they have recorded no birth.
bool has_birth_time(const struct ::statx& status) {
    return status.stx_mask & STATX_BTIME && (status.stx_btime.tv_sec != 0 || status.stx_btime.tv_nsec != 0);
}

std::uint32_t attributes_of(const struct ::statx& status, std::string_view name) {
    std::uint32_t attributes = 0;
    // Only the owner's write bit counts: mode 0466 is read-only although others may write. A
    // folder is never marked read-only.
    if (S_ISDIR(status.stx_mode))
        attributes |= attribute_directory;
    else if (!S_ISLNK(status.stx_mode) && !(status.stx_mode & S_IWUSR))
        attributes |= attribute_read_only;
    if (S_ISLNK(status.stx_mode)) attributes |= attribute_link;
    if (is_hidden(name)) attributes |= attribute_hidden;
    // attribute_normal is used only when no other attribute applies.
    return attributes ? attributes : attribute_normal;
}

} // namespace

// A tick lasts 100 ns, so 250 ns become 2 ticks, which to_timespec turns back into 200 ns. Moments
// before file_time's zero become 0.
file_time to_file_time(const statx_timestamp& time) {
    const std::int64_t seconds = time.tv_sec + seconds_to_1970;
    return seconds < 0 ? 0 : seconds * file_time_second + time.tv_nsec / 100;
}

timespec to_timespec(file_time time) {
    const auto ticks = static_cast<std::int64_t>(time % file_time_second);
    // For a time before 1970 the seconds are negative while the nanoseconds still count forward,
    // as timespec requires.
    return {static_cast<std::int64_t>(time / file_time_second) - seconds_to_1970, ticks * 100};
}

file_info to_file_info(const struct ::statx& status, std::string_view name) {
    file_info info;
    info.attributes = attributes_of(status, name);
    info.is_special = !S_ISREG(status.stx_mode) && !S_ISDIR(status.stx_mode) && !S_ISLNK(status.stx_mode);
    info.is_mount_point = status.stx_attributes & STATX_ATTR_MOUNT_ROOT;
    info.has_birth_time = has_birth_time(status);
    info.size = S_ISREG(status.stx_mode) ? status.stx_size : 0;
    // Without a reported birth, the last write stands in for it.
    info.created = to_file_time(status.stx_mask & STATX_BTIME ? status.stx_btime : status.stx_mtime);
    info.accessed = to_file_time(status.stx_atime);
    info.written = to_file_time(status.stx_mtime);
    return info;
}

std::optional<file_info> read_file_info(int folder, const char* name) {
    struct ::statx status{};
    if (statx(folder, name, AT_SYMLINK_NOFOLLOW, wanted_status, &status) != 0) return std::nullopt;
    return follow_link(folder, name, status);
}

file_info follow_link(int folder, const char* name, const struct ::statx& status) {
    struct ::statx target{};
    // A dangling link fails this second statx, so the link itself is described.
    const bool is_followed = S_ISLNK(status.stx_mode) && statx(folder, name, 0, wanted_status, &target) == 0;
    const struct ::statx& described = is_followed ? target : status;
    file_info info = to_file_info(described, name);
    // The target may be attribute_normal, which has to go once the link attribute is added.
    if (is_followed) info.attributes = (info.attributes & ~attribute_normal) | attribute_link;
    // The check opens the folder, so it is made only for encrypted ones.
    if (info.is_directory() && described.stx_attributes & STATX_ATTR_ENCRYPTED)
        info.is_locked = is_locked(folder, name);
    return info;
}

std::optional<file_info> get_file_info(const path_argument& path) {
    const auto place = locate(path);
    if (!place) return std::nullopt;
    if (!place->exists()) {
        set_last_error(file_not_found);
        return std::nullopt;
    }
    if (S_ISLNK(place->status().stx_mode) && !path.may_follow_links())
        return to_file_info(place->status(), place->name());
    return follow_link(place->folder(), place->name(), place->status());
}

file_time read_ntfs_birth_time(std::string_view path) {
    const auto native = native_path(path);
    file_time born = 0;
    // A value of any other length than a file_time counts as unread, and the result is 0.
    const bool is_read =
        native && getxattr(native->c_str(), "system.ntfs_crtime", &born, sizeof born) == sizeof born;
    return is_read ? born : 0;
}

} // namespace platform
