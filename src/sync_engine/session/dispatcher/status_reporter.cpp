#include "sync_engine/session/dispatcher/status_reporter.h"

#include "sync_engine/session/texts/display_texts.h"

namespace halvesta {

status_reporter::status_reporter(engine_events& events, const locale_module& locale)
    : events_(events), locale_(locale), header_(version_header(locale)) {}

void status_reporter::notify_login_started() {
    const std::u16string text = header_ + locale_.load_string(text_id::connecting);
    events_.FireSyncResult(sync_result::logging_in, text);
    events_.FireStatus(status_kind::logged_out, status_icon::working, text);
}

void status_reporter::notify_sync_result(sync_result result) {
    const text_id text = result == sync_result::logged_in ? text_id::logged_in : text_id::connecting;
    events_.FireSyncResult(result, header_ + locale_.load_string(text));
}

void status_reporter::update_status(const sync_progress& progress) {
    const status_text text = compose_status(progress, locale_);
    events_.FireStatus(text.kind, text.icon, header_ + text.status);
    events_.FireTransferState(text.is_transferring, text.menu, display_value_);
}

} // namespace halvesta
