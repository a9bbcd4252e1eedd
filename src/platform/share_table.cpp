#include "platform/share_table.h"

#include "platform/descriptor.h"
#include "platform/errno_table.h"
#include "platform/error.h"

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

file_id id_of(const struct stat& file) {
    return {file.st_dev, file.st_ino};
}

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

bool other_process_writes_alone(int descriptor) {
    if (!lock_against_processes(descriptor, LOCK_SH)) return true;
    flock(descriptor, LOCK_UN);
    return false;
}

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
    // Kept until the table is free again: the last descriptor of a deleted file frees its space, which takes
    // time when the file is large.
    std::vector<unique_descriptor> opened;
    share_table& known = table();
    const std::scoped_lock hold(known.lock);
    for (const entry_name& entry : files) {
        struct stat file;
        if (fstatat(entry.folder, entry.name, &file, AT_SYMLINK_NOFOLLOW) != 0 || !S_ISREG(file.st_mode))
            continue;
        if (!known.allow(id_of(file), {.does = share_delete, .allows = share_all})) return sharing_violation;
        const int flags = O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
        opened.emplace_back(openat(entry.folder, entry.name, flags));
        // Our own writer's lock would look the same, but where we have one nobody else has.
        if (opened.back() && !known.writes(id_of(file)) && other_process_writes_alone(opened.back().get()))
            return sharing_violation;
    }
    return change();
}

} // namespace platform
