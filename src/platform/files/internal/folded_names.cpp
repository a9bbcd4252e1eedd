#include "platform/files/internal/folded_names.h"

#include "platform/files/internal/file_id.h"
#include "platform/files/internal/folder_reader.h"
#include "platform/files/internal/inotify.h"
#include "platform/internal/descriptor.h"
#include "platform/text/text.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <linux/magic.h>
#include <mutex>
#include <sys/vfs.h>
#include <unordered_map>
#include <unordered_set>

namespace platform {
namespace {

struct case_insensitive_hash {
    using is_transparent = void;
    std::size_t operator()(std::string_view name) const {
        std::size_t hash = 14695981039346656037u; // FNV-1a
        for (const char c : name) hash = (hash ^ static_cast<unsigned char>(to_lower(c))) * 1099511628211u;
        return hash;
    }
};

struct case_insensitive_equal {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return equal_ignoring_case(a, b); }
};

// The names in one folder.
class name_set {
public:
    // Fills the set, which must be empty: names are not checked for duplicates.
    bool read(int folder) {
        return read_names(folder, [&](std::string_view name, unsigned char) { names_.emplace(name); });
    }
    void add(std::string_view name) {
        if (find(name) == names_.end()) names_.emplace(name);
    }
    void remove(std::string_view name) {
        if (const auto found = find(name); found != names_.end()) names_.erase(found);
    }
    std::optional<std::string> first_match(std::string_view name) const {
        const auto [begin, end] = names_.equal_range(name);
        const auto first = std::min_element(begin, end, comes_before);
        return first == end ? std::nullopt : std::optional(*first);
    }

private:
    using names = std::unordered_multiset<std::string, case_insensitive_hash, case_insensitive_equal>;

    names::const_iterator find(std::string_view name) const {
        const auto [begin, end] = names_.equal_range(name);
        const auto found = std::find(begin, end, name);
        return found == end ? names_.end() : found;
    }

    names names_;
};

// Returns true if inotify sees every change in this file system; on a network file system it does not.
bool reports_all_changes(int folder) {
    struct statfs volume{};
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
    case FUSE_SUPER_MAGIC: return has_own_device(folder); // others may lead to a network
    default: return false;
    }
}

unique_descriptor open_folder(int folder, const std::string& path, int access) {
    return unique_descriptor(
        openat(folder, path.empty() ? "." : path.c_str(), access | O_DIRECTORY | O_CLOEXEC));
}

bool entry_exists(int folder, const std::string& name) {
    return faccessat(folder, name.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0 || errno != ENOENT;
}

// A cache of the names in the most recently used folders. inotify queues each change before the call that
// made it returns, and the queue is drained before every look-up and after a folder was read. So a result is
// never stale, and a folder that files are being added to is not reread for each of them.
//
// There is one exception. Where FUSE ignores case, a folder reports a change only to those who have spelled
// its path as the change did. But a file is found there as written, before anybody asks for a cached name.
class folder_cache {
public:
    std::optional<std::string> find(int folder, const std::string& path, std::string_view name) {
        const std::lock_guard guard(lock_);
        read_changes();
        const int id = watch(folder, path);
        if (cached_folder* const known = find_current(id, folder, path)) {
            auto remembered = known->names.first_match(name);
            if (!remembered || entry_exists(folder, path + *remembered)) {
                known->last_use = ++uses_;
                errno = ENOENT;
                return remembered;
            }
            folders_.erase(id);
        }
        return find_on_disk(id, folder, path, name);
    }

private:
    static constexpr std::size_t max_folders = 128;

    struct cached_folder {
        name_set names;
        std::uint64_t last_use;
        std::string renamed = {}; // an old name, while its new one may not have been reported yet
    };

    // Reads the folder, and caches its names if that is possible.
    std::optional<std::string> find_on_disk(int id, int folder, const std::string& path,
                                            std::string_view name) {
        const unique_descriptor opened = open_folder(folder, path, O_RDONLY);
        name_set names;
        const bool complete = opened && names.read(opened.get());
        // An unreadable folder counts as having no match. One that existed a moment ago has been renamed or
        // deleted.
        const int reason = complete || errno == EACCES ? ENODATA : errno == ENOENT ? EAGAIN : errno;
        // The path may refer to another folder since the watch was set.
        if (complete && id >= 0 && reports_all_changes(opened.get()) && watch(opened.get(), {}) == id) {
            evict();
            folders_[id] = {std::move(names), ++uses_};
            read_changes(); // what was renamed during the reading may have been listed under neither name
            const cached_folder* const now = find_current(id, folder, path);
            errno = now ? ENOENT : EAGAIN;
            return now ? now->names.first_match(name) : std::nullopt;
        }
        if (id >= 0) inotify_rm_watch(changes_.get(), id);
        auto found = names.first_match(name);
        errno = reason;
        return found;
    }

    // Returns the folder if it is cached and its names are current. Otherwise it is no longer cached.
    cached_folder* find_current(int id, int folder, const std::string& path) {
        auto known = folders_.find(id);
        if (known == folders_.end()) return nullptr;
        if (known->second.renamed.empty()) return &known->second;
        // A rename locks the folder until both names are reported, and looking up a name that nothing has any
        // more waits for that lock.
        const std::string old_name = std::exchange(known->second.renamed, {});
        const unique_descriptor opened = open_folder(folder, path, O_PATH);
        const bool has_ended =
            opened && watch(opened.get(), {}) == id && !entry_exists(opened.get(), old_name);
        read_changes();
        known = folders_.find(id);
        if (known == folders_.end()) return nullptr;
        if (has_ended && known->second.renamed.empty()) return &known->second;
        folders_.erase(known);
        return nullptr;
    }

    // Returns the folder's watch descriptor, which is the same through any path while the folder is watched.
    int watch(int folder, const std::string& path) {
        return add_watch(changes_.get(), folder, path, IN_CREATE | IN_DELETE | IN_MOVE | IN_ONLYDIR);
    }

    void read_changes() {
        const auto visit = [this](const inotify_event& event) { apply(event); };
        // A buffer that is not even half full has taken all that waited.
        while (read_events(changes_.get(), visit) > event_buffer_size / 2) {
        }
    }

    void apply(const inotify_event& event) {
        if (event.mask & IN_Q_OVERFLOW) return clear();
        const auto folder = folders_.find(event.wd);
        if (folder == folders_.end()) return;
        if (event.mask & (IN_IGNORED | IN_UNMOUNT)) {
            folders_.erase(folder);
            return;
        }
        cached_folder& known = folder->second;
        if (event.mask & (IN_CREATE | IN_MOVED_TO))
            known.names.add(event.name);
        else
            known.names.remove(event.name);
        // No other change of the folder comes between a rename's two names.
        known.renamed = event.mask & IN_MOVED_FROM ? event.name : "";
    }

    void evict() {
        if (folders_.size() < max_folders) return;
        const auto oldest =
            std::ranges::min_element(folders_, {}, [](const auto& folder) { return folder.second.last_use; });
        inotify_rm_watch(changes_.get(), oldest->first);
        folders_.erase(oldest);
    }

    void clear() {
        for (const auto& [id, folder] : folders_) inotify_rm_watch(changes_.get(), id);
        folders_.clear();
    }

    std::mutex lock_;
    unique_descriptor changes_{inotify_init1(IN_NONBLOCK | IN_CLOEXEC)};
    std::unordered_map<int, cached_folder> folders_; // by watch descriptor
    std::uint64_t uses_ = 0;
};

} // namespace

bool comes_before(std::string_view a, std::string_view b) {
    const int order = compare_ignoring_case(a, b);
    return order != 0 ? order < 0 : a < b;
}

std::optional<std::string> find_ignoring_case(int folder, const std::string& path, std::string_view name) {
    // Never destroyed: threads may still run while the process exits.
    static folder_cache& memory = *new folder_cache;
    return memory.find(folder, path, name);
}

} // namespace platform
