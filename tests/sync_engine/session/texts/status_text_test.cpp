#include "sync_engine/base/text.h"
#include "sync_engine/session/texts/english_texts.h"
#include "sync_engine/session/texts/status_text.h"

#include <gmock/gmock.h>

namespace halvesta {
namespace {

TEST(status_text, the_first_obstacle_gives_the_headline) {
    const english_texts locale;
    const auto expect = [&](const sync_progress& now, status_kind kind, status_icon icon, text_id headline) {
        const status_text text = compose_status(now, locale);
        EXPECT_EQ(wide_to_utf8(text.status), wide_to_utf8(locale.load_string(headline)));
        EXPECT_EQ(text.kind, kind);
        EXPECT_EQ(text.icon, icon);
        EXPECT_TRUE(text.menu.empty());
    };
    sync_progress now{.online = true, .logged_in = true, .started = true, .scan_done = true, .idle = true};
    expect(now, status_kind::logged_in, status_icon::synced, text_id::up_to_date);
    now.blocked = true;
    now.uploads.files = 1;
    expect(now, status_kind::logged_in, status_icon::warning, text_id::blocked);
    now.scan_done = false;
    now.service_away = true;
    now.paused = true;
    expect(now, status_kind::logged_in, status_icon::paused, text_id::paused);
    now.started = false;
    expect(now, status_kind::logged_in, status_icon::paused, text_id::starting);
    now.logged_in = false;
    expect(now, status_kind::logged_out, status_icon::paused, text_id::logged_out);
    expect({.logged_in = true}, status_kind::logged_out, status_icon::working, text_id::connecting);
}

TEST(status_text, an_engine_at_work_tells_the_menu_too) {
    const english_texts locale;
    sync_progress now{.online = true, .logged_in = true, .started = true, .scan_done = true};
    const auto expect = [&](status_kind kind, const char* status, const char* menu) {
        const status_text text = compose_status(now, locale);
        EXPECT_EQ(text.kind, kind);
        EXPECT_EQ(text.icon, status_icon::working);
        EXPECT_EQ(wide_to_utf8(text.status), status);
        EXPECT_EQ(wide_to_utf8(text.menu), menu);
        EXPECT_EQ(text.is_transferring, std::string_view(menu).ends_with("details"));
    };
    now.hashing = 301;
    expect(status_kind::logged_in, "Indexing 301 file(s)", "Indexing 301 file(s)");
    now.hashing = 0;
    now.downloads = {3, 2048};
    expect(status_kind::logged_in, "Downloading 3 file(s) at 2 KB/s", "Downloading 3 file(s), show details");
    now.scan_done = false;
    expect(status_kind::logged_in, "Scanning the sync folder…", "Scanning the sync folder…");
    now.blocked = true;
    now.service_away = true;
    expect(status_kind::service_away, "Connecting…", "Connecting…");
}

TEST(status_text, lists_each_kind_of_work) {
    const english_texts locale;
    sync_progress now{.online = true, .logged_in = true, .started = true, .scan_done = true};
    now.downloads = {3, 2048};

    now.updating = true;
    now.hashing = 1;
    now.preparing = 2;
    now.uploads = {4, 0};
    now.waiting = 5;
    const status_text text = compose_status(now, locale);
    EXPECT_EQ(wide_to_utf8(text.status), "Checking for changes…\r\n"
                                         "Indexing 1 file(s)\r\n"
                                         "Preparing 2 file(s)\r\n"
                                         "Downloading 3 file(s) at 2 KB/s\r\n"
                                         "Uploading 4 file(s)\r\n"
                                         "5 file(s) waiting");
    EXPECT_EQ(wide_to_utf8(text.menu), "Checking for changes…;Indexing 1 file(s);Preparing 2 file(s);"
                                       "Transferring 7 file(s), show details;5 file(s) waiting");
    EXPECT_TRUE(text.is_transferring);
}

TEST(status_text, warns_of_what_waits_when_nothing_else_is_left) {
    const english_texts locale;
    const status_text text = compose_status(
        {.online = true, .logged_in = true, .started = true, .scan_done = true, .waiting = 5}, locale);
    EXPECT_EQ(text.icon, status_icon::warning);
    EXPECT_EQ(wide_to_utf8(text.status), "5 file(s) waiting");
    EXPECT_EQ(text.menu, text.status);
}

} // namespace
} // namespace halvesta
