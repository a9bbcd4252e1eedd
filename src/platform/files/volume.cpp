#include "platform/files/volume.h"

#include "platform/files/internal/native_place.h"
#include "platform/internal/descriptor.h"
#include "platform/internal/errno_table.h"

#include <algorithm>
#include <fstream>
#include <sys/vfs.h>

namespace platform {
namespace {

// Returns the FAT variant by its cluster count; the kernel has one name for all of them.
std::string_view fat_name(std::uint64_t clusters) {
    return clusters < 4085 ? "FAT12" : clusters < 65525 ? "FAT16" : "FAT32";
}

// Returns the file system's name as the system spells it, or else the Linux name.
std::string file_system_name(const std::string& type, std::uint64_t blocks) {
    if (type == "vfat" || type == "msdos") return std::string(fat_name(blocks));
    if (type == "ntfs" || type == "ntfs3") return "NTFS";
    if (type == "hfs" || type == "hfsplus") return "HFS";
    return type;
}

// Returns true for the type of a volume that lies on another computer, or that a program provides. Through
// "fuseblk" a program provides a disk's file system, which nobody else can change.
bool is_shared_type(std::string_view type) {
    constexpr std::string_view shared[] = {"9p",  "afs",  "ceph", "cifs",   "coda",    "fuse",
                                           "nfs", "nfs4", "smb3", "vboxsf", "virtiofs"};
    return type.starts_with("fuse.") || std::ranges::find(shared, type) != std::end(shared);
}

// Returns the type of a mounted file system, from a line such as "36 35 98:0 /root /mnt rw,noatime master:1 -
// ext4 /dev/sda1 rw".
std::string type_of_mount(std::uint64_t mount) {
    std::ifstream mounts("/proc/self/mountinfo");
    for (std::string line; std::getline(mounts, line);) {
        if (!line.starts_with(std::to_string(mount) + ' ')) continue;
        const std::size_t type = line.find(" - ") + 3;
        return line.substr(type, line.find(' ', type) - type);
    }
    return {};
}

// Opens the file itself or, failing that (as for a dangling link), its parent folder.
unique_descriptor open_nearest(const native_place& place, int access = O_PATH) {
    const int flags = access | O_NONBLOCK | O_CLOEXEC;
    unique_descriptor opened;
    if (place.exists()) opened = unique_descriptor(openat(place.folder(), place.name(), flags));
    return opened ? std::move(opened) : place.open_parent(access);
}

} // namespace

std::optional<volume_info> get_volume_info(std::string_view path) {
    const auto place = locate(path);
    if (!place) return std::nullopt;
    const unique_descriptor opened = open_nearest(*place);
    struct statfs volume{};
    struct ::statx status{};
    if (!opened || fstatfs(opened.get(), &volume) != 0 ||
        statx(opened.get(), "", AT_EMPTY_PATH, STATX_MNT_ID, &status) != 0) {
        fail_with_file_error();
        return std::nullopt;
    }
    const std::uint64_t block = volume.f_frsize ? volume.f_frsize : volume.f_bsize;
    volume_info info;
    const std::string type = type_of_mount(status.stx_mnt_id);
    info.file_system = file_system_name(type, volume.f_blocks);
    info.is_shared = is_shared_type(type);
    info.serial_number = static_cast<std::uint32_t>(volume.f_fsid.__val[0] ^ volume.f_fsid.__val[1]);
    info.free_space = volume.f_bavail * block;
    info.total_space = volume.f_blocks * block;
    return info;
}

bool flush_volume(std::string_view path) {
    const auto place = locate(path);
    if (!place) return false;
    const unique_descriptor opened = open_nearest(*place, O_RDONLY);
    return (opened && syncfs(opened.get()) == 0) || fail_with_file_error();
}

} // namespace platform
