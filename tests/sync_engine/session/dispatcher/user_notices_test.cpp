/*
 * Feeds a notice queue with events and compares the lines that an advised log has recorded with
 * the expected ones. The notices live inside a loaded frame: they are made and destroyed in its
 * run(), and shown() first passes an empty action through the frame, so that posted notices have
 * arrived before the log is read. Time is simulated: a test moves the clock on by hand and then
 * raises another notice or calls show_gathered() to see what has become due. Numbered notices are
 * limited per period, while texts wait in turn.
 */
#include "framework/loaded_frame.h"
#include "platform/threads/clock.h"
#include "support/scratch_folder.h"
#include "sync_engine/base/request_guid.h"
#include "sync_engine/event_log.h"
#include "sync_engine/session/dispatcher/user_notices.h"
#include "sync_engine/session/texts/english_texts.h"
#include "sync_engine/session/texts/problem_notices.h"

#include <gmock/gmock.h>

namespace halvesta {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class notices : public testing::Test {
protected:
    // The log is advised and the module frame set before the notices are made, so that both are in
    // place from their first use.
    notices() {
        events_.Advise(log_.get());
        plugin_support::module_frame = frame_.frame.get();
        frame_.run([&] { notices_.emplace(events_, locale_); });
    }
    // Resets the notices by hand, inside the frame and while module_frame is still set. Left to
    // the member's own destruction, they would go outside the frame, after the pointer was
    // cleared.
    ~notices() override {
        frame_.run([&] { notices_.reset(); });
        plugin_support::module_frame = nullptr;
    }

    // Only moves the clock. Nothing becomes visible until a test raises a notice or calls
    // show_gathered().
    static void pass(std::uint32_t milliseconds) { platform::set_tick64(platform::tick64() + milliseconds); }

    // Returns what was shown so far, as far as it begins with the text.
    std::vector<std::string> shown(std::string_view start = {}) {
        frame_.run([] {}); // after all that was posted
        return log_->all(start);
    }

    framework::loaded_frame frame_;
    const com_ptr<event_log> log_ = platform::make_object<event_log>();
    const english_texts locale_;
    engine_events events_;
    std::optional<user_notices> notices_;
};

TEST_F(notices, read_as_sentences) {
    notices_->notify_file_downloaded(u"C:\\Sync\\a.txt");
    notices_->notify_file_removed(u"C:\\Sync\\b");
    // One file and several files share a period, so without this minute the two plural notices
    // below would be dropped.
    pass(60'000);
    notices_->notify_files_downloaded(u"C:\\Sync\\c", 1200);
    notices_->notify_files_removed(7);
    // 1 << 30 bytes read as 1.00 GB, and the 5 << 20 bytes of the next line as 5.00 MB.
    notices_->set_quota(1 << 30);
    notices_->notify_space_short(2, 5 << 20);
    notices_->notify_quota_cleared();
    notices_->notify_disk_full(file_path(u"C:\\Sync"));
    EXPECT_THAT(
        shown(),
        ElementsAre(
            R"(notice 2 [Download complete] [Norvek • "a.txt" was downloaded. Click to show it.] [C:\Sync\a.txt])",
            R"(notice 4 [Removed on another computer] [Norvek • "b" has been removed here too.] [C:\Sync\b])",
            R"(notice 3 [Download complete] [Norvek 1200 files downloaded. Click to show the last.] [C:\Sync\c])",
            "notice 5 [Removed on another computer] [Norvek 7 items have been removed here too.] []",
            "notice 6 [Not enough space] [Your space is limited to 1.00 GB, so 2 file(s) totalling 5.00 MB "
            "cannot be uploaded.] []",
            "notice 8 [Not enough space] [] []",
            "notice 7 [Not enough space] [C is on a disk that is too full. Free some space to go on "
            "syncing.] "
            R"([C:\Sync])"));
}

TEST_F(notices, of_a_full_disk_come_once_until_no_folder_on_it_lacks_space) {
    const scratch_folder scratch;
    const file_path synced = file_path::from_utf8(scratch.path()), data(u"C:\\"), elsewhere(u"Z:\\proc");
    for (int time = 0; time < 2; ++time)
        for (const file_path& folder : {synced, data, elsewhere}) notices_->notify_disk_full(folder);
    EXPECT_THAT(shown(), ElementsAre(EndsWith(scratch.path() + "]"), EndsWith("[Z:\\proc]")));

    notices_->notify_disk_has_room(synced);
    EXPECT_EQ(shown().size(), 2);
    // Now no folder on the disk lacks space. Notice 8 carries the path that the first notice had
    // shown, not the one passed here, and the next shortage is announced again.
    notices_->notify_disk_has_room(data);
    EXPECT_EQ(shown("notice 8"), std::vector{"notice 8 [Not enough space] [] [" + scratch.path() + "]"});
    notices_->notify_disk_full(data);
    EXPECT_THAT(shown("notice 7").back(), EndsWith("[C:\\]"));
}

// The notice of short space is dropped after 1 minute and shown again after 1 + 29 = 30. The
// plural download is dropped right after the single one, and the single removal right after the
// plural one, since each pair shares its period.
TEST_F(notices, are_dropped_until_their_period_is_over) {
    notices_->notify_space_short(1, 1);
    pass(60'000);
    notices_->notify_space_short(1, 1);
    notices_->notify_file_downloaded(u"C:\\a");
    notices_->notify_files_downloaded(u"C:\\b", 2);
    notices_->notify_files_removed(2);
    notices_->notify_file_removed(u"C:\\c");
    pass(29 * 60'000);
    notices_->notify_space_short(1, 1);
    EXPECT_THAT(shown(), ElementsAre(StartsWith("notice 6"), StartsWith("notice 2"), StartsWith("notice 5"),
                                     StartsWith("notice 6")));
}

TEST_F(notices, of_what_cannot_be_synced_come_one_at_a_time) {
    notices_->notify_text(text_id::not_synced, u"A link: /a");
    notices_->notify_text(text_id::not_synced, u"A link: /b");
    notices_->notify_text(text_id::unreadable, u"Cannot be read: /c");
    // These join /b, which waits under the same text_id: 1 shown by name and 38 counted give "/b
    // and 38 more".
    for (int link = 0; link < 38; ++link) notices_->notify_text(text_id::not_synced, u"A link: /d");
    notices_->show_gathered();
    EXPECT_THAT(shown(), ElementsAre("text [A link: /a]"));
    // Two texts are waiting, and each needs 30 seconds of its own. The third turn shows that
    // nothing comes twice.
    for (int time = 0; time < 3; ++time) {
        pass(30'000);
        notices_->show_gathered();
    }
    EXPECT_THAT(shown(), ElementsAre("text [A link: /a]", "text [A link: /b and 38 more]",
                                     "text [Cannot be read: /c]"));
}

TEST_F(notices, of_a_missing_sync_folder_come_before_all_that_waits) {
    notices_->notify_text(text_id::not_synced, u"A link: /a");
    notices_->notify_text(text_id::unreadable, u"Cannot be read: /b");
    // The first text was shown as soon as it was raised. This one passes /b and does not wait for
    // the 30 seconds either.
    notices_->notify_text(text_id::root_missing, u"Missing: /");
    notices_->show_gathered();
    EXPECT_THAT(shown(), ElementsAre("text [A link: /a]", "text [Missing: /]"));
    pass(30'000);
    notices_->show_gathered();
    EXPECT_EQ(shown().back(), "text [Cannot be read: /b]");
}

TEST_F(notices, are_taken_back_if_their_problem_is_solved_before) {
    const sync_folder folder(file_path(u"C:\\Sync"));
    problem_notices problems(
        folder, locale_, [&](text_id what, std::u16string_view text) { notices_->notify_text(what, text); },
        [&](text_id what, std::u16string_view text) { notices_->take_back_text(what, text); });
    problems.notify(text_id::unreadable, u"/shown");
    problems.notify(text_id::cache_name_taken, u"/.norvek.cache");
    problems.notify(text_id::unreadable, u"/waiting");
    for (const char16_t* const path : {u"/first", u"/second"}) problems.notify(text_id::not_removed, path);

    // Already shown, so taking it back changes nothing in the log.
    problems.forget(text_id::unreadable, u"/shown");
    // Still waiting and alone under its text_id, so it is never shown.
    problems.forget(text_id::cache_name_taken, u"/.norvek.cache");
    // One of two gathered under the same text_id. The text stays as it was, and still says "/first
    // and 1 more".
    problems.forget(text_id::not_removed, u"/first");
    for (int time = 0; time < 3; ++time) {
        pass(30'000);
        notices_->show_gathered();
    }
    EXPECT_THAT(shown(), ElementsAre(HasSubstr("/Sync/shown"), HasSubstr("/Sync/waiting"),
                                     HasSubstr("/Sync/first and 1 more")));
}

TEST(request_guid, is_16_new_bytes) {
    const std::string first = make_request_guid();
    EXPECT_EQ(first.size(), 16u);
    EXPECT_NE(first, make_request_guid());
}

} // namespace
} // namespace halvesta
