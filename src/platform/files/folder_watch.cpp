#include "platform/files/folder_watch.h"

#include "platform/error.h"
#include "platform/files/internal/inotify.h"
#include "platform/files/internal/native_place.h"
#include "platform/files/internal/watched_folders.h"
#include "platform/internal/errno_table.h"
#include "platform/internal/object_table.h"
#include "platform/text/text.h"

#include <cerrno>
#include <mutex>
#include <sys/ioctl.h>
#include <unordered_map>
#include <unordered_set>

namespace platform {
namespace {

using change = folder_notice::change;

constexpr std::uint32_t name_events = IN_CREATE | IN_DELETE | IN_MOVE;
constexpr std::uint32_t watched_events =
    name_events | IN_MODIFY | IN_CLOSE_WRITE | IN_ATTRIB | IN_ONLYDIR | IN_EXCL_UNLINK;

change change_of(std::uint32_t event) {
    if (event & (IN_CREATE | IN_MOVED_TO)) return change::appeared;
    if (event & (IN_DELETE | IN_MOVED_FROM)) return change::vanished;
    if (event & IN_ISDIR) return change::touched;
    return event & IN_MODIFY ? change::written : event & IN_CLOSE_WRITE ? change::closed : change::touched;
}

// The old paths of renames whose second half has not been read yet. The kernel keeps a folder locked until
// both halves are queued. So once a folder's next name event is read, a half that is still missing will never
// come, and at most one path for each folder is kept.
class open_renames {
public:
    void begin(int folder, std::uint32_t cookie, std::string old_path) {
        latest_[folder] = cookie;
        old_paths_[cookie] = std::move(old_path);
    }
    // Returns the old path, or an empty text if the rename did not begin in a watched folder.
    std::string finish(std::uint32_t cookie) {
        const auto found = old_paths_.extract(cookie);
        return found ? std::move(found.mapped()) : std::string();
    }
    void forget(int folder) {
        if (const auto found = latest_.extract(folder)) old_paths_.erase(found.mapped());
    }
    void clear() {
        latest_.clear();
        old_paths_.clear();
    }

private:
    std::unordered_map<int, std::uint32_t> latest_; // the cookie of each folder's last rename
    std::unordered_map<std::uint32_t, std::string> old_paths_;
};

class notice_list {
public:
    void add(folder_notice made) {
        const auto [latest, is_first] = latest_.try_emplace(made.path, notices_.size());
        const bool can_repeat = made.what != change::appeared && made.what != change::vanished;
        if (!is_first && can_repeat && notices_[latest->second].what == made.what) return;
        latest->second = notices_.size();
        notices_.push_back(std::move(made));
    }
    std::vector<folder_notice> release() { return std::move(notices_); }

private:
    std::vector<folder_notice> notices_;
    std::unordered_map<std::string, std::size_t> latest_; // the index of each path's last notice
};

std::string_view without_end_separator(std::string_view folder) {
    return folder.ends_with('\\') ? folder.substr(0, folder.size() - 1) : folder;
}

} // namespace

class folder_watch::watch_queue final : public waitable {
public:
    explicit watch_queue(unique_descriptor events) : events_(std::move(events)) {}

    int descriptor() const override { return events_.get(); }

    bool add(std::string_view folder, if_link its_path) {
        const auto place = locate(folder);
        if (!place) return false;
        const std::lock_guard hold(lock_);
        const int id = watch(*place, its_path);
        if (id < 0) return report(errno == ENOSPC ? too_many_open_files : file_error(errno));
        unused_.erase(id);
        end(folders_.place(id, without_end_separator(folder)));
        return true;
    }

    bool is_replaced(std::string_view folder, if_link its_path) {
        const auto place = locate(folder);
        if (!place) return false;
        const std::lock_guard hold(lock_);
        const int id = watch(*place, its_path); // the same one, if the folder is watched
        if (id < 0) return false;
        const std::string* const known = folders_.path_of(id);
        if (!known) end({id});
        return !known || *known != without_end_separator(folder);
    }

    void remove(std::string_view folder) {
        const std::lock_guard hold(lock_);
        end(folders_.remove(without_end_separator(folder)));
    }

    std::vector<folder_notice> take() {
        notice_list found;
        // What arrives meanwhile is left for the next call, or this one might never end.
        int waiting = 0;
        ioctl(events_.get(), FIONREAD, &waiting);
        const std::lock_guard hold(lock_);
        while (waiting > 0) {
            const std::size_t size =
                read_events(events_.get(), [&](const inotify_event& event) { convert(event, found); });
            if (size == 0) break;
            waiting -= static_cast<int>(size);
        }
        end_unused_watches();
        return found.release();
    }

private:
    // Returns the id of the folder's watch, or -1 with errno set.
    int watch(const native_place& place, if_link its_path) {
        const std::uint32_t events = watched_events | (its_path == if_link::refuse ? IN_DONT_FOLLOW : 0);
        return add_watch(events_.get(), place.folder(), place.name(), events);
    }

    void convert(const inotify_event& event, notice_list& found) {
        if (event.mask & IN_Q_OVERFLOW) {
            renames_.clear();
            return found.add({.what = change::lost});
        }
        std::string old_path = event.mask & IN_MOVED_TO ? renames_.finish(event.cookie) : std::string();
        if (event.mask & (name_events | IN_IGNORED)) renames_.forget(event.wd);
        if (event.mask & IN_IGNORED) return folders_.erase(event.wd);

        const std::string* const folder = folders_.path_of(event.wd);
        const std::string_view name = event.len > 0 ? event.name : ""; // none if it is the folder itself
        if (!folder || name.empty() || name.find('\\') != name.npos || !is_utf8(name)) return;
        std::string path = *folder + '\\';
        path += name;
        if (event.mask & IN_MOVED_FROM) {
            renames_.begin(event.wd, event.cookie, path);
            // Nothing may stay watched that has left the tree. If another folder was added under this path
            // meanwhile, the notice that it appeared is still to come.
            if (event.mask & IN_ISDIR) set_aside(folders_.remove(path));
        }
        found.add(
            {change_of(event.mask), std::move(path), (event.mask & IN_ISDIR) != 0, std::move(old_path)});
    }

    void set_aside(const std::vector<int>& watches) { unused_.insert(watches.begin(), watches.end()); }

    void end(const std::vector<int>& watches) {
        const bool is_ending = !unused_.empty();
        set_aside(watches);
        if (!is_ending) end_unused_watches();
    }

    // Ends some of the unused watches. Each leaves an event in the queue, which would overflow if a large
    // tree's ended all at once. The same events cause the next take(), which continues.
    void end_unused_watches() {
        constexpr int max_ended = 4096;
        for (int ended = 0; ended < max_ended && !unused_.empty();) {
            const auto first = unused_.begin();
            if (inotify_rm_watch(events_.get(), *first) == 0) ++ended; // fails if its folder was deleted
            unused_.erase(first);
        }
    }

    const unique_descriptor events_;
    std::mutex lock_;
    watched_folders folders_;
    std::unordered_set<int> unused_; // watches that have no path and are still to be ended
    open_renames renames_;
};

folder_watch::folder_watch() {
    unique_descriptor events(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    if (!events) return;
    queue_ = std::make_shared<watch_queue>(std::move(events));
    event_.reset(add_object(queue_));
}

folder_watch::~folder_watch() = default;

bool folder_watch::add(std::string_view folder, if_link its_path) {
    return queue_ ? queue_->add(folder, its_path) : report(too_many_open_files);
}

bool folder_watch::is_replaced(std::string_view folder, if_link its_path) {
    return queue_ && queue_->is_replaced(folder, its_path);
}

void folder_watch::remove(std::string_view folder) {
    if (queue_) queue_->remove(folder);
}

handle folder_watch::event() const {
    return event_.get();
}

std::vector<folder_notice> folder_watch::take() {
    return queue_ ? queue_->take() : std::vector<folder_notice>();
}

} // namespace platform
