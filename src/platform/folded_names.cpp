#include "platform/folded_names.h"

#include "platform/descriptor.h"
#include "platform/folder_reader.h"
#include "platform/text.h"

#include <algorithm>
#include <fcntl.h>
#include <linux/magic.h>
#include <mutex>
#include <set>
#include <sys/inotify.h>
#include <sys/vfs.h>
#include <unordered_map>

namespace platform {
namespace {

struct name_order {
    bool operator()(std::string_view a, std::string_view b) const { return comes_before(a, b); }
};

using name_set = std::set<std::string, name_order>;

std::optional<std::string> find_first(const name_set& names, std::string_view name) {
    std::string first(name); // capitals come before small letters
    std::ranges::transform(first, first.begin(),
                           [](char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; });
    const auto found = names.lower_bound(first);
    if (found == names.end() || !equal_ignoring_case(*found, name)) return std::nullopt;
    return *found;
}

name_set read_all_names(int folder) {
    name_set names;
    read_names(folder, [&](std::string_view name, unsigned char) { names.emplace(name); });
    return names;
}

// Whether the kernel sees every change that is made in this file system. On a server's, others make changes,
// too.
bool reports_all_changes(int folder) {
    struct statfs volume {};
    if (fstatfs(folder, &volume) != 0) return false;
    switch (static_cast<std::uint32_t>(volume.f_type)) {
    case EXT4_SUPER_MAGIC:
    case BTRFS_SUPER_MAGIC:
    case XFS_SUPER_MAGIC:
    case F2FS_SUPER_MAGIC:
    case TMPFS_MAGIC:
    case OVERLAYFS_SUPER_MAGIC:
    case MSDOS_SUPER_MAGIC:
    case EXFAT_SUPER_MAGIC: return true;
    default: return false;
    }
}

// The names in the folders that were last asked about. The kernel reports each change in them, whoever makes
// it, before the call that made it returns; the reports are read ahead of every look-up. So a look-up is
// never older than the question, and a folder that files are being added to is not read again for each of
// them.
class folder_memory {
public:
    std::optional<std::string> find(int folder, const std::string& path, std::string_view name) {
        const std::lock_guard guard(lock_);
        read_changes();
        const std::string watched = folder == AT_FDCWD ? path : way_to(folder) + '/' + path;
        if (const auto known = folders_.find(watch(watched)); known != folders_.end()) {
            known->second.last_use = ++uses_;
            return find_first(known->second.names, name);
        }
        const unique_descriptor opened(
            openat(folder, path.empty() ? "." : path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!opened) return std::nullopt;
        const int id = reports_all_changes(opened.get()) ? watch(way_to(opened.get())) : -1;
        if (id < 0) return find_first(read_all_names(opened.get()), name);
        make_room();
        const auto& added = folders_[id] = {read_all_names(opened.get()), ++uses_};
        return find_first(added.names, name);
    }

private:
    static constexpr std::size_t max_folders = 128;

    struct known_folder {
        name_set names;
        std::uint64_t last_use;
    };

    static std::string way_to(int descriptor) { return "/proc/self/fd/" + std::to_string(descriptor); }

    // The number of the folder's watch: the same one for as long as it is watched, however it is reached.
    int watch(const std::string& path) {
        return inotify_add_watch(changes_.get(), path.c_str(),
                                 IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO | IN_ONLYDIR);
    }

    void read_changes() {
        alignas(inotify_event) char buffer[16 * 1024];
        for (;;) {
            const ssize_t filled = read(changes_.get(), buffer, sizeof buffer);
            if (filled <= 0) return;
            for (ssize_t at = 0; at < filled;) {
                const auto* event = reinterpret_cast<const inotify_event*>(buffer + at);
                apply(*event);
                at += sizeof *event + event->len;
            }
        }
    }

    void apply(const inotify_event& event) {
        if (event.mask & IN_Q_OVERFLOW) return forget_all();
        const auto folder = folders_.find(event.wd);
        if (folder == folders_.end()) return;
        if (event.mask & IN_IGNORED)
            folders_.erase(folder);
        else if (event.mask & (IN_CREATE | IN_MOVED_TO))
            folder->second.names.emplace(event.name);
        else if (const auto gone = folder->second.names.find(event.name); gone != folder->second.names.end())
            folder->second.names.erase(gone);
    }

    void make_room() {
        if (folders_.size() < max_folders) return;
        const auto oldest =
            std::ranges::min_element(folders_, {}, [](const auto& folder) { return folder.second.last_use; });
        inotify_rm_watch(changes_.get(), oldest->first);
        folders_.erase(oldest);
    }

    void forget_all() {
        for (const auto& [id, folder] : folders_) inotify_rm_watch(changes_.get(), id);
        folders_.clear();
    }

    std::mutex lock_;
    unique_descriptor changes_{inotify_init1(IN_NONBLOCK | IN_CLOEXEC)};
    std::unordered_map<int, known_folder> folders_; // by the number of their watch
    std::uint64_t uses_ = 0;
};

} // namespace

bool comes_before(std::string_view a, std::string_view b) {
    const int order = compare_ignoring_case(a, b);
    return order != 0 ? order < 0 : a < b;
}

std::optional<std::string> find_in_any_case(int folder, const std::string& path, std::string_view name) {
    static folder_memory& memory =
        *new folder_memory; // never destroyed: threads may run while the process ends
    return memory.find(folder, path, name);
}

} // namespace platform
