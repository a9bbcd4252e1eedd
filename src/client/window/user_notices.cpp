#include "client/window/user_notices.h"

#include "client/shell/shell_integration.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"

namespace client {
namespace {

constexpr int notice_time = 5000;

namespace text_id {
enum : std::uint32_t {
    already_running = 281,
    cannot_sync_title = 317,
    message = 333,
};
} // namespace text_id

constexpr std::int32_t number(notice_kind kind) {
    return static_cast<std::int32_t>(kind);
}

} // namespace

void user_notices::OnFileNotice() {
    const notice_record notice = program_.observer->LastNotice.get();
    const auto is = [&](notice_kind kind) { return notice.kind == number(kind) && notice.value == 0; };
    const QString title = to_qstring(notice.title);
    if (is(notice_kind::quota_cleared)) return program_.notices.close(title);

    QString body = to_qstring(notice.body);
    if (is(notice_kind::disk_full)) // it begins with a drive letter
        body.replace(0, 1, shown_path(program_.CurrentSyncFolder));
    const bool stays = is(notice_kind::space_short) || is(notice_kind::disk_full);
    show(title, body, stays ? taskbar_notices::until_closed : notice_time, notice);
}

void user_notices::on_notify_text() {
    const std::string text = program_.observer->NotifyText.get();
    if (text.empty()) return;
    show(LoadLocaleString(text_id::cannot_sync_title), to_qstring(text), notice_time,
         {.kind = notice_record::cannot_sync});
}

void user_notices::show_already_running() {
    show(LoadLocaleString(shared_text::notice_title), LoadLocaleString(text_id::already_running), notice_time,
         {});
}

void user_notices::show_message(const QString& text) {
    show(LoadLocaleString(shared_text::notice_title), FormatLocaleString(text_id::message, {text}),
         notice_time, {.kind = notice_record::from_outside});
}

void user_notices::OnNotifyClicked(bool stays) const {
    const notice_record& notice = stays ? staying_ : passing_;
    if (notice.value != 0) return;
    switch (notice.kind) {
    case 0:
    case 1:
    case number(notice_kind::file_downloaded):
    case number(notice_kind::files_downloaded): return open_and_select(notice.path);
    case number(notice_kind::space_short): return pages_.open("nospace");
    case notice_record::cannot_sync: return pages_.open("dirfail");
    case notice_record::from_outside: return pages_.open_forum();
    }
}

void user_notices::show(const QString& title, const QString& body, int milliseconds, notice_record notice) {
    if (program_.notices.ShowTaskbarNotify(title, body, milliseconds))
        (milliseconds == taskbar_notices::until_closed ? staying_ : passing_) = std::move(notice);
}

} // namespace client
