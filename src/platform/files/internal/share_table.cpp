#include "platform/files/internal/share_table.h"

#include "platform/error.h"
#include "platform/files/file.h"
#include "platform/internal/descriptor.h"
#include "platform/internal/errno_table.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <sys/file.h>
#include <sys/stat.h>
#include <vector>

namespace platform {
namespace {

struct user {
    int descriptor;
    file_use use;
};

struct share_table {
    std::mutex lock;
    std::map<file_id, std::vector<user>> users; // for every file that this process has open

    bool allow(file_id file, file_use wanted) const {
        const auto found = users.find(file);
        return found == users.end() || std::ranges::none_of(found->second, [&](const user& other) {
                   return (wanted.does & ~other.use.allows) || (other.use.does & ~wanted.allows);
               });
    }

    bool writes(file_id file) const {
        const auto found = users.find(file);
        return found != users.end() &&
               std::ranges::any_of(found->second, [](const user& u) { return u.use.does & share_write; });
    }
};

// Never destroyed: files may still be closed while the process exits.
share_table& table() {
    static share_table& files = *new share_table;
    return files;
}

// Returns false if another process holds a conflicting lock. Without lock support only the table applies.
bool lock_against_processes(int descriptor, int mode) {
    return flock(descriptor, mode | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

// Locks a file for deleting or renaming. An exclusive lock also excludes other deletes and renames. A shared
// one excludes exclusive writers but is compatible with writers that share writing, and it is all that a
// network file system grants on a read-only descriptor.
bool lock_for_change(int descriptor) {
    return flock(descriptor, LOCK_EX | LOCK_NB) == 0 || lock_against_processes(descriptor, LOCK_SH);
}

// Locks on files that are about to be deleted or renamed. Meanwhile no other process can open them as an
// exclusive writer, or delete or rename them.
class locked_files {
public:
    // Locks one file. Returns sharing_violation if it is open without share_delete, and file_not_found if the
    // name does not exist: such a name cannot be locked, and may be created at any moment.
    std::uint32_t add(entry_name entry) {
        // Retry if another process has removed or replaced the file meanwhile.
        for (int tries = 0; tries < 100; ++tries) {
            struct stat file;
            if (fstatat(entry.folder, entry.name, &file, AT_SYMLINK_NOFOLLOW) != 0) return file_error(errno);
            if (!S_ISREG(file.st_mode)) return no_error;
            if (!table().allow(id_of(file), {.does = share_delete, .allows = share_all}))
                return sharing_violation;
            // If this process writes the file, no other is an exclusive writer, and our own lock would
            // conflict.
            if (table().writes(id_of(file)) || has(id_of(file))) return no_error;
            unique_descriptor opened(
                openat(entry.folder, entry.name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
            if (!opened && errno == ENOENT) continue;
            if (!opened && (errno == EMFILE || errno == ENFILE)) return file_error(errno);
            if (!opened) return no_error; // an unreadable file may still be deleted
            if (!lock_for_change(opened.get())) return sharing_violation;
            // The name may lead to another file by now, and the first one's id may be given to a new file.
            if (fstat(opened.get(), &file) != 0) return file_error(errno);
            files_.push_back({id_of(file), std::move(opened)});
            if (name_refers_to(files_.back().id, entry.folder, entry.name, AT_SYMLINK_NOFOLLOW))
                return no_error;
        }
        return sharing_violation; // without a lock, it could be a file that is being written
    }

    void unlock() {
        for (const locked_file& file : files_) flock(file.descriptor.get(), LOCK_UN);
    }

private:
    struct locked_file {
        file_id id;
        unique_descriptor descriptor;
    };

    bool has(file_id id) const { return std::ranges::find(files_, id, &locked_file::id) != files_.end(); }

    std::vector<locked_file> files_;
};

} // namespace

std::uint32_t share_claim::take(int descriptor, file_id file, file_use use) {
    share_table& files = table();
    const std::scoped_lock hold(files.lock);
    if (!files.allow(file, use)) return sharing_violation;
    if (use.does & share_write) {
        const int mode = use.allows & share_write ? LOCK_SH : LOCK_EX;
        if (!lock_against_processes(descriptor, mode)) return sharing_violation;
    }
    file_ = file;
    descriptor_ = descriptor;
    files.users[file_].push_back({descriptor, use});
    return no_error;
}

void share_claim::release() {
    if (descriptor_ < 0) return;
    share_table& files = table();
    const std::scoped_lock hold(files.lock);
    const auto found = files.users.find(file_);
    const auto own = std::ranges::find(found->second, descriptor_, &user::descriptor);
    // The descriptor may stay open a little longer than the lock.
    if (own->use.does & share_write) flock(descriptor_, LOCK_UN);
    found->second.erase(own);
    if (found->second.empty()) files.users.erase(found);
    descriptor_ = -1;
}

std::uint32_t change_names(std::initializer_list<entry_name> files,
                           const std::function<std::uint32_t()>& change) {
    locked_files locked; // closed after the table is unlocked: freeing a large file's space can be slow
    const std::scoped_lock hold(table().lock);
    std::uint32_t error = no_error;
    for (const entry_name& entry : files) {
        error = locked.add(entry);
        // A move's target need not exist.
        if (error == file_not_found && &entry != files.begin()) error = no_error;
        if (error != no_error) break;
    }
    if (error == no_error) error = change();
    locked.unlock();
    return error;
}

} // namespace platform
