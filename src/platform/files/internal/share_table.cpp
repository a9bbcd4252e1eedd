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
    std::map<file_id, std::vector<user>> users; // of every file that this process has open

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

// Never destroyed: files may still be closed while the process ends.
share_table& table() {
    static share_table& files = *new share_table;
    return files;
}

// File systems without locks leave only the table.
bool lock_against_processes(int descriptor, int mode) {
    return flock(descriptor, mode | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

// A shared lock keeps out whoever wants to write alone. It goes together with writers that share writing, and
// a network file system gives us no other for a file that we only read. Where we can have the lock alone, it
// also keeps out others that change names; trying that gives up the shared lock, which is then taken again.
bool lock_for_change(int descriptor) {
    return lock_against_processes(descriptor, LOCK_SH) &&
           (lock_against_processes(descriptor, LOCK_EX) || lock_against_processes(descriptor, LOCK_SH));
}

// Files whose names are about to change. No other process begins to write them alone meanwhile, or to change
// their names.
class locked_files {
public:
    // sharing_violation when somebody has the file open and does not share deleting it. A name that does not
    // exist is file_not_found, and cannot be locked: others may make it at any moment.
    std::uint32_t add(entry_name entry) {
        // Again when another process was faster, and the name is free or another file's.
        for (int tries = 0; tries < 100; ++tries) {
            struct stat file;
            if (fstatat(entry.folder, entry.name, &file, AT_SYMLINK_NOFOLLOW) != 0) return file_error(errno);
            if (!S_ISREG(file.st_mode)) return no_error;
            if (!table().allow(id_of(file), {.does = share_delete, .allows = share_all}))
                return sharing_violation;
            // Where we have a writer nobody else writes alone, and its own lock would be in the way.
            if (table().writes(id_of(file)) || has(id_of(file))) return no_error;
            unique_descriptor opened(
                openat(entry.folder, entry.name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
            if (!opened && errno == ENOENT) continue;
            if (!opened && (errno == EMFILE || errno == ENFILE)) return file_error(errno);
            if (!opened) return no_error; // who may not read it may still delete it
            if (!lock_for_change(opened.get())) return sharing_violation;
            files_.push_back({id_of(file), std::move(opened)});
            if (leads_to(files_.back().descriptor.get(), entry.folder, entry.name, AT_SYMLINK_NOFOLLOW))
                return no_error;
        }
        return sharing_violation; // unlocked, it could be a file that somebody writes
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

std::uint32_t share_claim::take(int descriptor, file_use use) {
    share_table& files = table();
    const std::scoped_lock hold(files.lock);
    struct stat file;
    if (fstat(descriptor, &file) != 0) return file_error(errno);
    if (!files.allow(id_of(file), use)) return sharing_violation;
    if (use.does & share_write) {
        const int mode = use.allows & share_write ? LOCK_SH : LOCK_EX;
        if (!lock_against_processes(descriptor, mode)) return sharing_violation;
    }
    file_ = id_of(file);
    descriptor_ = descriptor;
    files.users[file_].push_back({descriptor, use});
    return no_error;
}

void share_claim::release() {
    if (descriptor_ < 0) return;
    share_table& files = table();
    const std::scoped_lock hold(files.lock);
    flock(descriptor_, LOCK_UN); // the descriptor itself may live on for a moment
    const auto found = files.users.find(file_);
    std::erase_if(found->second, [&](const user& u) { return u.descriptor == descriptor_; });
    if (found->second.empty()) files.users.erase(found);
    descriptor_ = -1;
}

std::uint32_t change_names(std::initializer_list<entry_name> files,
                           const std::function<std::uint32_t()>& change) {
    locked_files locked; // closed when the table is free again: that may free a large file's space
    const std::scoped_lock hold(table().lock);
    std::uint32_t error = no_error;
    for (const entry_name& entry : files) {
        error = locked.add(entry);
        if (error == file_not_found && &entry != files.begin()) error = no_error; // a free place to move to
        if (error != no_error) break;
    }
    if (error == no_error) error = change();
    locked.unlock();
    return error;
}

} // namespace platform
