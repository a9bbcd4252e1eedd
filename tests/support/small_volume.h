#pragma once

#include "support/scratch_folder.h"

#include <cstdint>
#include <cstdlib>
#include <fcntl.h>
#include <sched.h>
#include <string>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <unistd.h>

// A file system of a few megabytes, for disk-full tests. Only this process sees the mount, so it is never
// left behind.
class small_volume {
public:
    static constexpr std::size_t size = 8 << 20;

    // The type is "tmpfs", "ramfs", whose size has no limit, "ext4", or with Debian's packages "ntfs"
    // (ntfs-3g) or "exfat" (exfat-fuse and exfatprogs).
    explicit small_volume(const std::string& type, std::size_t bytes = size) : type_(type) {
        const std::string length = std::to_string(bytes);
        std::filesystem::create_directory(native());
        const std::string make = type == "ext4"    ? "mkfs.ext4 -qm0 "
                                 : type == "ntfs"  ? "mkfs.ntfs -qF "
                                 : type == "exfat" ? "mkfs.exfat "
                                                   : "";
        mounted_ =
            has_own_mounts_ &&
            (make.empty()
                 ? mount("", native().c_str(), type.c_str(), 0, ("size=" + length).c_str()) == 0
                 : runs("truncate -s " + length + ' ' + image()) && runs(make + image()) && mount_image());
    }
    ~small_volume() {
        if (mounted_) umount2(native().c_str(), MNT_DETACH);
    }

    explicit operator bool() const { return mounted_; } // mounting is not allowed everywhere
    std::filesystem::path native() const { return folder_.native() / "volume"; }
    std::string path(const std::string& name) const { return folder_.path("volume\\" + name); }

    // Stops an ext4 volume as a power cut does: what was not flushed is lost, and every later access fails.
    bool cut_power() const {
        constexpr unsigned long shutdown = _IOR('X', 125, std::uint32_t); // EXT4_IOC_SHUTDOWN
        std::uint32_t without_journal_flush = 2;
        const int root = open(native().c_str(), O_RDONLY | O_CLOEXEC);
        const bool stopped = ioctl(root, shutdown, &without_journal_flush) == 0;
        close(root);
        return stopped;
    }
    // Mounts an ext4 volume again, which replays its journal. No file on it may be open.
    bool remount() const { return umount(native().c_str()) == 0 && mount_image(); }

private:
    std::string image() const { return folder_.native() / "image"; }
    bool mount_image() const {
        const std::string driver = type_ == "ntfs" ? "ntfs-3g" : type_ == "exfat" ? "exfat-fuse" : type_;
        return runs("mount -t " + driver + " -o loop " + image() + ' ' + native().string());
    }
    static bool runs(const std::string& command) {
        return std::system(("PATH=$PATH:/usr/sbin:/sbin; " + command + " >/dev/null 2>&1").c_str()) == 0;
    }

    // Set before main: a thread that already runs would stay in the old mount namespace and see no volume.
    static inline const bool has_own_mounts_ =
        unshare(CLONE_NEWNS) == 0 && mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;

    const std::string type_;
    scratch_folder folder_;
    bool mounted_ = false;
};
