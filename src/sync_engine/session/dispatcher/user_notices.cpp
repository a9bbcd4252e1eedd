#include "sync_engine/session/dispatcher/user_notices.h"

#include "platform/files/volume.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/session/texts/display_texts.h"

#include <algorithm>

namespace halvesta {
namespace {

bool is_same_volume(const file_path& a, const file_path& b) {
    const auto one = platform::get_volume_info(a.utf8()), other = platform::get_volume_info(b.utf8());
    // Some file systems have no serial number.
    return one && other && one->serial_number == other->serial_number &&
           one->total_space == other->total_space;
}

} // namespace

bool user_notices::throttle::pass() {
    const std::uint64_t now = platform::tick64();
    if (last_tick_ && now - *last_tick_ < period_) return false;
    last_tick_ = now;
    return true;
}

void user_notices::show(notice_kind kind, std::u16string title, std::u16string message,
                        std::u16string_view path) {
    mailbox_.post([this, kind, title = std::move(title), message = std::move(message),
                   path = std::u16string(path)] { events_.FireFileNotice(kind, title, message, path); });
}

void user_notices::notify_text(text_id reason, std::u16string_view text) {
    const auto known = std::ranges::find(gathered_, reason, &gathered_text::reason);
    if (reason == text_id::root_missing) {
        gathered_.insert(gathered_.begin(), {reason, std::u16string(text), 0});
        texts_.end_period();
    } else if (known != gathered_.end()) {
        ++known->others;
    } else {
        gathered_.push_back({reason, std::u16string(text), 0});
    }
    show_gathered();
}

void user_notices::take_back_text(text_id reason, std::u16string_view text) {
    std::erase_if(gathered_, [&](const gathered_text& waiting) {
        return waiting.reason == reason && waiting.first == text && waiting.others == 0;
    });
}

void user_notices::show_gathered() {
    if (gathered_.empty() || !texts_.pass()) return;
    const gathered_text next = gathered_.front();
    gathered_.erase(gathered_.begin());
    std::u16string shown = next.first;
    if (next.others > 0)
        shown += text(text_id::before_other_count) + uint64_to_wstring(next.others) +
                 text(text_id::after_other_count);
    mailbox_.post([this, shown = std::move(shown)] { events_.FireNotifyText(shown); });
}

std::u16string user_notices::about_file(std::u16string_view path) const {
    const std::u16string name(path.substr(path.rfind(u'\\') + 1)); // all of it if there is no separator
    return text(text_id::product_name) + text(text_id::before_file_name) + u'"' + name + u'"';
}

std::u16string user_notices::about_files(std::uint64_t count) const {
    return text(text_id::product_name) + u' ' + uint64_to_wstring(count);
}

void user_notices::notify_file_downloaded(std::u16string_view path) {
    if (!downloads_.pass()) return;
    show(notice_kind::file_downloaded, text(text_id::download_title),
         about_file(path) + text(text_id::file_downloaded) + text(text_id::click_to_show), path);
}

void user_notices::notify_files_downloaded(std::u16string_view last_path, std::uint64_t count) {
    if (!downloads_.pass()) return;
    show(notice_kind::files_downloaded, text(text_id::download_title),
         about_files(count) + text(text_id::files_downloaded), last_path);
}

void user_notices::notify_file_removed(std::u16string_view path) {
    if (!removals_.pass() || path.find(u'\\') == path.npos) return;
    show(notice_kind::file_removed, text(text_id::removal_title),
         about_file(path) + text(text_id::file_removed), path);
}

void user_notices::notify_files_removed(std::uint64_t count) {
    if (!removals_.pass()) return;
    show(notice_kind::files_removed, text(text_id::removal_title),
         about_files(count) + text(text_id::files_removed), u"");
}

void user_notices::notify_space_short(std::uint64_t waiting_files, std::uint64_t waiting_bytes) {
    if (!space_.pass()) return;
    const std::u16string message = text(text_id::before_quota) + format_size_text(quota_) +
                                   text(text_id::before_file_count) + uint64_to_wstring(waiting_files) +
                                   text(text_id::before_queued_size) + format_size_text(waiting_bytes) +
                                   text(text_id::cannot_upload);
    show(notice_kind::space_short, text(text_id::space_title), message, u"");
}

void user_notices::notify_quota_cleared() {
    show(notice_kind::quota_cleared, text(text_id::space_title), u"", u"");
}

void user_notices::notify_disk_full(const file_path& folder) {
    if (std::ranges::find(full_disks_, folder, &full_disk::folder) != full_disks_.end()) return;
    const auto known = std::ranges::find_if(
        full_disks_, [&](const full_disk& disk) { return is_same_volume(disk.folder, folder); });
    if (known != full_disks_.end()) return full_disks_.push_back({folder, known->named});
    full_disks_.push_back({folder, folder});
    show(notice_kind::disk_full, text(text_id::space_title),
         folder.text().substr(0, 1) + text(text_id::disk_full), folder.text());
}

void user_notices::notify_disk_has_room(const file_path& folder) {
    const auto found = std::ranges::find(full_disks_, folder, &full_disk::folder);
    if (found == full_disks_.end()) return;
    const file_path named = found->named;
    full_disks_.erase(found);
    if (std::ranges::find(full_disks_, named, &full_disk::named) == full_disks_.end())
        show(notice_kind::quota_cleared, text(text_id::space_title), u"", named.text());
}

} // namespace halvesta
