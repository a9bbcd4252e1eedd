#pragma once

#include "plugin_support/framework_client/frame_mailbox.h"
#include "sync_engine/base/files/file_path.h"
#include "sync_engine/session/engine/engine_events.h"
#include "sync_engine/session/texts/locale_module.h"

#include <optional>

namespace halvesta {

// Words and raises the notices that the program shows as pop-ups. Downloads and removals are each announced
// at most once a minute, and a lack of space once in 30 minutes; notices in between are dropped. A full disk
// is announced once until it has room again, whatever folders are on it. Paths are full local paths. Frame
// thread only.
//
// What cannot be synced is told one text at a time, because the program shows each for some seconds only.
// What follows the first within half a minute is gathered into one text for each reason. Only a missing sync
// folder is told at once, because nothing is synced any more.
//
// The events are posted: a sink may have the engine start over, and whoever notifies is in the midst of its
// work.
class user_notices {
public:
    user_notices(engine_events& events, const locale_module& locale) : events_(events), locale_(locale) {}

    void notify_file_downloaded(std::u16string_view path);
    void notify_files_downloaded(std::u16string_view last_path, std::uint64_t count);
    void notify_file_removed(std::u16string_view path);
    void notify_files_removed(std::uint64_t count);

    void set_quota(std::uint64_t bytes) { quota_ = bytes; } // of the account
    // Tells of the files that wait because the account is full.
    void notify_space_short(std::uint64_t waiting_files, std::uint64_t waiting_bytes);
    void notify_quota_cleared();
    // The folder's disk is too full to go on.
    void notify_disk_full(const file_path& folder);
    void notify_disk_has_room(const file_path& folder);

    // Tells of a path that cannot be synced. The text names it last.
    void notify_text(text_id reason, std::u16string_view text);
    // Drops a text that still waits alone: its problem is solved. One that was gathered with others stays.
    void take_back_text(text_id reason, std::u16string_view text);
    // Shows what was gathered, once it is time. Call it every few seconds.
    void show_gathered();

private:
    class throttle {
    public:
        explicit throttle(std::uint32_t period) : period_(period) {}
        // Returns true, and begins a new period, if the last one is over.
        bool pass();
        void end_period() { last_tick_.reset(); }

    private:
        const std::uint32_t period_; // in milliseconds
        std::optional<std::uint64_t> last_tick_;
    };

    struct full_disk {
        file_path folder; // that is on it
        file_path named;  // in the notice that tells of this disk
    };

    struct gathered_text {
        text_id reason;
        std::u16string first;
        std::uint64_t others; // that have come since, for the same reason
    };

    void show(notice_kind kind, std::u16string title, std::u16string message, std::u16string_view path);
    std::u16string text(text_id id) const { return locale_.load_string(id); }
    std::u16string about_file(std::u16string_view path) const;
    std::u16string about_files(std::uint64_t count) const;

    engine_events& events_;
    const locale_module& locale_;
    std::uint64_t quota_ = 0;
    std::vector<full_disk> full_disks_;
    std::vector<gathered_text> gathered_;
    throttle downloads_{60'000};
    throttle removals_{60'000};
    throttle space_{30 * 60'000};
    throttle texts_{30'000};
    const plugin_support::frame_mailbox mailbox_;
};

} // namespace halvesta
