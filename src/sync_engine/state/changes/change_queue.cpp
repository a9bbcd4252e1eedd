#include "sync_engine/state/changes/change_queue.h"

#include "platform/error.h"
#include "sync_engine/base/files/file_handle.h"
#include "sync_engine/state/changes/disk_view.h"

namespace halvesta {
namespace {

// In milliseconds.
constexpr std::uint64_t writing_period = 1000;
constexpr std::uint64_t locked_period = 500;

} // namespace

void change_queue::push(change_record record, urgency when) {
    const std::lock_guard guard(lock_);
    const auto [found, is_new] = records_.try_emplace(std::move(record.path));
    held& held = found->second;
    held.is_written = held.is_written || record.is_written;
    if (when == urgency::ready)
        held.due = 0;
    else if (is_new || held.due == 0)
        held.due = platform::tick64() + writing_period;
}

std::vector<change_record> change_queue::find_due(std::uint64_t now) const {
    const std::lock_guard guard(lock_);
    std::vector<change_record> due;
    for (const auto& [path, held] : records_)
        if (held.due <= now) due.push_back({.path = path, .is_written = held.is_written});
    return due;
}

void change_queue::pass_on(const std::function<void(std::vector<change_record>)>& on_ready) {
    const std::uint64_t now = platform::tick64();
    std::vector<change_record> ready = find_due(now);
    const auto locked = std::stable_partition(
        ready.begin(), ready.end(), [&](const change_record& record) { return !is_locked(record.path); });
    {
        const std::lock_guard guard(lock_);
        for (auto record = locked; record != ready.end(); ++record)
            records_[record->path].due = now + locked_period;
    }
    ready.erase(locked, ready.end());
    if (ready.empty()) return;
    on_ready(ready);
    const std::lock_guard guard(lock_);
    for (const change_record& record : ready) records_.erase(record.path);
}

std::size_t change_queue::count() const {
    const std::lock_guard guard(lock_);
    return records_.size();
}

// A file that may not be read at all is not locked: it fails when it is hashed, and the user sees that.
bool change_queue::is_locked(const std::u16string& path) const {
    if (disk_view(folder_).look(path).what != presence::file) return false;
    const scoped_handle file =
        platform::open_file(folder_.make_local_path(path).utf8(), {.share = platform::share_all});
    return !file && platform::last_error() == platform::sharing_violation;
}

} // namespace halvesta
