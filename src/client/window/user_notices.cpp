#include "client/window/user_notices.h"

#include "client/shell/shell_integration.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "client/window/web_pages.h"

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

void user_notices::OnFileNotice(const notice_record& notice) {
    const auto is = [&](notice_kind kind) { return notice.kind == number(kind) && notice.value == 0; };
    const QString title = to_qstring(notice.title);
    QString body = to_qstring(notice.body);
    // A lack of space stays on the screen until it is over. It is that of a disk if there is a path.
    if (is(notice_kind::quota_cleared)) return program_.notices.close(notice.path);
    if (is(notice_kind::disk_full)) {
        body.replace(0, 1, shown_path(notice.path)); // in place of a drive letter
        program_.notices.show_until_closed(notice.path, title, body, /*can_open=*/false);
    } else if (is(notice_kind::space_short)) {
        program_.notices.show_until_closed(notice.path, title, body);
    } else {
        show(title, body, notice);
    }
}

void user_notices::on_notify_text() {
    const std::string text = program_.observer->NotifyText.get();
    if (text.empty()) return;
    show(LoadLocaleString(text_id::cannot_sync_title), to_qstring(text),
         {.kind = notice_record::cannot_sync});
}

void user_notices::show_already_running() {
    show(LoadLocaleString(shared_text::notice_title), LoadLocaleString(text_id::already_running), {});
}

void user_notices::show_message(const QString& text) {
    show(LoadLocaleString(shared_text::notice_title), FormatLocaleString(text_id::message, {text}),
         {.kind = notice_record::from_outside});
}

void user_notices::OnNotifyClicked(bool stays) const {
    if (stays) return open_web_page("nospace");
    if (passing_.value != 0) return;
    switch (passing_.kind) {
    case 0:
    case 1:
    case number(notice_kind::file_downloaded):
    case number(notice_kind::files_downloaded): return open_and_select(passing_.path);
    case notice_record::cannot_sync: return open_web_page("dirfail");
    case notice_record::from_outside: return open_forum();
    }
}

void user_notices::show(const QString& title, const QString& body, notice_record notice) {
    if (program_.notices.ShowTaskbarNotify(title, body, notice_time)) passing_ = std::move(notice);
}

} // namespace client
