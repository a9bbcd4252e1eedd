#include "sync_engine/session/texts/status_text.h"

#include "sync_engine/base/numbers.h"
#include "sync_engine/session/texts/display_texts.h"

#include <optional>

namespace halvesta {
namespace {

struct headline {
    text_id text;
    status_icon icon;
};

// Returns nothing for an engine at work.
std::optional<headline> headline_of(const sync_progress& now) {
    if (!now.online) return headline{text_id::connecting, status_icon::working};
    if (!now.logged_in) return headline{text_id::logged_out, status_icon::working};
    if (!now.started) return headline{text_id::starting, status_icon::working};
    if (now.paused) return headline{text_id::paused, status_icon::paused};
    if (now.service_away || !now.scan_done) return std::nullopt;
    if (now.blocked) return headline{text_id::blocked, status_icon::warning};
    if (now.idle) return headline{text_id::up_to_date, status_icon::synced};
    return std::nullopt;
}

std::u16string counted(const locale_module& locale, text_id before, std::uint64_t count, text_id after) {
    return locale.load_string(before) + uint64_to_wstring(count) + locale.load_string(after);
}

std::u16string transfer_line(const locale_module& locale, text_id direction,
                             const transfer_figures& figures) {
    std::u16string line = counted(locale, direction, figures.files, text_id::transferred_files);
    if (figures.speed > 0) line += locale.load_string(text_id::at_speed) + format_speed_text(figures.speed);
    return line;
}

// Returns the one line that sums up both directions.
std::u16string transfer_summary(const sync_progress& now, const locale_module& locale) {
    const text_id direction = now.uploads.files == 0     ? text_id::downloading
                              : now.downloads.files == 0 ? text_id::uploading
                                                         : text_id::transferring;
    return counted(locale, direction, now.downloads.files + now.uploads.files, text_id::transfer_details);
}

// Writes the same lines into both texts, but for the transfers.
void describe_work(const sync_progress& now, const locale_module& locale, status_text& text) {
    const auto append = [&](std::u16string& lines, text_id line_end, const std::u16string& line) {
        if (!lines.empty()) lines += locale.load_string(line_end);
        lines += line;
    };
    const auto add_to_status = [&](const std::u16string& line) {
        append(text.status, text_id::status_line_end, line);
    };
    const auto add_to_menu = [&](const std::u16string& line) {
        append(text.menu, text_id::transfer_line_end, line);
    };
    const auto add = [&](const std::u16string& line) {
        add_to_status(line);
        add_to_menu(line);
    };
    if (now.service_away) return add(locale.load_string(text_id::connecting));
    if (!now.scan_done) return add(locale.load_string(text_id::scanning));

    if (now.updating) add(locale.load_string(text_id::updating));
    if (now.hashing > 0) add(counted(locale, text_id::hashing, now.hashing, text_id::queued_files));
    if (now.preparing > 0) add(counted(locale, text_id::preparing, now.preparing, text_id::queued_files));
    if (now.downloads.files > 0) add_to_status(transfer_line(locale, text_id::downloading, now.downloads));
    if (now.uploads.files > 0) add_to_status(transfer_line(locale, text_id::uploading, now.uploads));
    text.is_transferring = now.downloads.files + now.uploads.files > 0;
    if (text.is_transferring) add_to_menu(transfer_summary(now, locale));
    if (now.waiting == 0) return;
    if (text.status.empty()) text.icon = status_icon::warning; // nothing else goes on
    add(uint64_to_wstring(now.waiting) + locale.load_string(text_id::waiting_files));
}

} // namespace

status_text compose_status(const sync_progress& progress, const locale_module& locale) {
    if (const auto line = headline_of(progress)) {
        const status_kind kind =
            progress.online && progress.logged_in ? status_kind::logged_in : status_kind::logged_out;
        return {kind, progress.paused ? status_icon::paused : line->icon, locale.load_string(line->text)};
    }
    const status_kind kind = progress.service_away ? status_kind::service_away : status_kind::logged_in;
    status_text text{kind, status_icon::working};
    describe_work(progress, locale, text);
    return text;
}

} // namespace halvesta
