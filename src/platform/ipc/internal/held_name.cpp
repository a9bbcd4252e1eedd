#include "platform/ipc/internal/held_name.h"

#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/internal/program_folder.h"
#include "platform/files/path.h"
#include "platform/internal/descriptor.h"
#include "platform/internal/errno_table.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <mutex>
#include <set>

namespace platform {
namespace {

// The file "names.lock", which stays empty: its locked bytes are the ids of the names that are held. These
// are the locks that belong to a process and not to a descriptor. They do not show its own locks to the
// process, and it loses them all when it closes any descriptor of the file.
class lock_file {
public:
    bool lock(name_id id) {
        const std::scoped_lock guard(guard_);
        if (held_.contains(id)) return report(already_exists);
        if (!file_) file_ = open_to_lock();
        if (!file_) return false;
        if (!set_lock(id, F_WRLCK)) {
            const bool is_held = errno == EAGAIN || errno == EACCES;
            const std::uint32_t error = is_held ? already_exists : file_error(errno);
            close_if_unused();
            return report(error);
        }
        held_.insert(id);
        return true;
    }

    void unlock(name_id id) {
        const std::scoped_lock guard(guard_);
        set_lock(id, F_UNLCK);
        held_.erase(id);
        close_if_unused();
    }

    // Returns the first of these ids that is locked by this process, or else any that is locked.
    std::optional<name_id> find_locked(name_id first, std::int64_t count) {
        const std::scoped_lock guard(guard_);
        const auto own = held_.lower_bound(first);
        if (own != held_.end() && *own < first + count) return *own;
        const auto others = find_lock_of_others(first, count);
        return others ? std::optional<name_id>(others->l_start) : std::nullopt;
    }

    // Returns the id of another process that has locked one of these ids, or 0.
    pid_t find_other_process(name_id first, std::int64_t count) {
        const std::scoped_lock guard(guard_);
        const auto others = find_lock_of_others(first, count);
        return others ? std::max(others->l_pid, 0) : 0; // negative on another computer, over a network
    }

private:
    static struct flock make_range(short type, name_id first, std::int64_t count) {
        struct flock range{};
        range.l_type = type;
        range.l_whence = SEEK_SET;
        range.l_start = first;
        range.l_len = count;
        return range;
    }

    static unique_descriptor open_file(int flags) {
        const auto folder = program_folder();
        const auto path = folder ? native_path(*folder + "\\names.lock") : std::nullopt;
        if (!path) return {};
        unique_descriptor file(open(path->c_str(), flags | O_CLOEXEC | O_NOFOLLOW, 0600));
        if (!file) fail_with_file_error();
        return file;
    }

    static unique_descriptor open_to_lock() {
        const auto folder = program_folder();
        if (!folder || !create_directory_tree(*folder, folder_access::owner_only)) return {};
        return open_file(O_RDWR | O_CREAT);
    }

    bool set_lock(name_id id, short type) const {
        struct flock range = make_range(type, id, 1);
        return fcntl(file_.get(), F_SETLK, &range) == 0;
    }

    std::optional<struct flock> find_lock_of_others(name_id first, std::int64_t count) const {
        const unique_descriptor opened = file_ ? unique_descriptor() : open_file(O_RDONLY);
        struct flock range = make_range(F_WRLCK, first, count);
        if (fcntl(file_ ? file_.get() : opened.get(), F_GETLK, &range) != 0 || range.l_type == F_UNLCK)
            return std::nullopt;
        return range;
    }

    void close_if_unused() {
        if (held_.empty()) file_ = unique_descriptor();
    }

    std::mutex guard_;
    unique_descriptor file_; // open while a name is held
    std::set<name_id> held_;
};

lock_file& locks() {
    // Never destroyed: names may still be released while the process exits.
    static lock_file& file = *new lock_file;
    return file;
}

name_id first_id(name_kind kind, std::string_view name) {
    std::uint64_t hash = 14695981039346656037u; // FNV-1a
    const auto add = [&](char c) { hash = (hash ^ static_cast<unsigned char>(c)) * 1099511628211u; };
    add(static_cast<char>(kind));
    for (const char c : name) add(c);
    return static_cast<name_id>(hash >> 1) / max_holders * max_holders;
}

} // namespace

std::optional<held_name> held_name::take(name_kind kind, std::string_view name, std::int64_t number) {
    const name_id id = first_id(kind, name) + number;
    return locks().lock(id) ? std::optional(held_name(id)) : std::nullopt;
}

held_name::~held_name() {
    if (id_ != none) locks().unlock(id_);
}

std::optional<name_id> find_holder(name_kind kind, std::string_view name) {
    return locks().find_locked(first_id(kind, name), max_holders);
}

std::int32_t find_other_process(name_kind kind, std::string_view name) {
    return locks().find_other_process(first_id(kind, name), max_holders);
}

} // namespace platform
