/*
 * Gathers changes by path until they are due, then passes them on as one batch. What is due leaves
 * the map under the lock, but files are examined and the callback runs without it, so push can go
 * on meanwhile. Locked files return to the map for another try.
 */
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
    // Further writes do not move a time that is already set: with pushes at ticks 5000 and 5900,
    // the record is still due at 6000. A write after a ready record does delay that one.
    if (when == urgency::ready)
        held.due = 0;
    else if (is_new || held.due == 0)
        held.due = platform::tick64() + writing_period;
}

void change_queue::pass_on(const std::function<void(std::vector<change_record>)>& on_ready) {
    const std::uint64_t now = platform::tick64();
    std::vector<change_record> ready = take_due(now);
    const auto locked = std::stable_partition(
        ready.begin(), ready.end(), [&](const change_record& record) { return !is_locked(record.path); });
    put_back({locked, ready.end()}, now + locked_period);
    ready.erase(locked, ready.end());
    if (!ready.empty()) on_ready(std::move(ready));
    // Cleared only after the callback has returned, so that count() includes the batch while it is
    // being handled.
    const std::lock_guard guard(lock_);
    taken_ = 0;
}

std::vector<change_record> change_queue::take_due(std::uint64_t now) {
    const std::lock_guard guard(lock_);
    std::vector<change_record> due;
    std::erase_if(records_, [&](const auto& record) {
        const auto& [path, held] = record;
        if (held.due > now) return false;
        due.push_back({.path = path, .is_written = held.is_written});
        return true;
    });
    taken_ = due.size();
    return due;
}

void change_queue::put_back(std::span<const change_record> locked, std::uint64_t due) {
    const std::lock_guard guard(lock_);
    for (const change_record& record : locked) {
        // The path may have been pushed again since it was taken, so the flags are merged, but the
        // retry time replaces even a due time of 0.
        held& held = records_[record.path];
        held.is_written = held.is_written || record.is_written;
        held.due = due;
    }
    taken_ -= locked.size();
}

std::size_t change_queue::count() const {
    const std::lock_guard guard(lock_);
    return records_.size() + taken_;
}

// A file that may not be read at all is not locked: it fails when it is hashed, and the user sees that.
bool change_queue::is_locked(const std::u16string& path) const {
    if (disk_view(folder_).look(path).what != presence::file) return false;
    // Sharing everything means that this open gives way to other handles, and a sharing violation
    // comes from what another one denies.
    const scoped_handle file =
        platform::open_file(folder_.without_links(path), {.share = platform::share_all});
    return !file && platform::last_error() == platform::sharing_violation;
}

} // namespace halvesta
