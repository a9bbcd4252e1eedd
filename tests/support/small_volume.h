#pragma once

#include "support/scratch_folder.h"

#include <cstdlib>
#include <sched.h>
#include <string>
#include <sys/mount.h>

// A file system of a few megabytes, to be filled. Only this process sees it, so it never stays behind.
class small_volume {
public:
    static constexpr std::size_t size = 8 << 20;

    // "tmpfs" or "ext4"
    explicit small_volume(const std::string& type) {
        static const bool alone =
            unshare(CLONE_NEWNS) == 0 && mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
        const std::string image = folder_.native() / "image", root = native();
        std::filesystem::create_directory(root);
        mounted_ =
            alone && (type == "tmpfs" ? mount("", root.c_str(), "tmpfs", 0, "size=8m") == 0
                                      : runs("truncate -s 8M " + image) && runs("mkfs.ext4 -qm0 " + image) &&
                                            runs("mount -o loop " + image + ' ' + root));
    }
    ~small_volume() {
        if (mounted_) umount2(native().c_str(), MNT_DETACH);
    }

    explicit operator bool() const { return mounted_; } // mounting is not allowed everywhere
    std::filesystem::path native() const { return folder_.native() / "volume"; }
    std::string path(const std::string& name) const { return folder_.path("volume\\" + name); }

private:
    static bool runs(const std::string& command) {
        return std::system(("PATH=$PATH:/usr/sbin:/sbin; " + command + " >/dev/null 2>&1").c_str()) == 0;
    }

    scratch_folder folder_;
    bool mounted_ = false;
};
