#include "platform/threads/clock.h"
#include "sync_engine/base/request_guid.h"
#include "sync_engine/event_log.h"
#include "sync_engine/session/dispatcher/user_notices.h"
#include "sync_engine/session/texts/english_texts.h"

#include <gmock/gmock.h>

namespace halvesta {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

class notices : public testing::Test {
protected:
    notices() { events_.Advise(log_.get()); }

    static void pass(std::uint32_t milliseconds) { platform::set_tick64(platform::tick64() + milliseconds); }

    const com_ptr<event_log> log_ = platform::make_object<event_log>();
    const english_texts locale_;
    engine_events events_;
    user_notices notices_{events_, locale_};
};

TEST_F(notices, read_as_sentences) {
    notices_.notify_file_downloaded(u"C:\\Sync\\a.txt");
    notices_.notify_file_removed(u"C:\\Sync\\b");
    pass(60'000);
    notices_.notify_files_downloaded(u"C:\\Sync\\c", 1200);
    notices_.notify_files_removed(7);
    notices_.set_quota(1 << 30);
    notices_.notify_space_short(2, 5 << 20);
    notices_.notify_disk_full(u"C:\\Sync\\d");
    notices_.notify_quota_cleared();
    EXPECT_THAT(
        log_->all(),
        ElementsAre(
            R"(notice 2 [Download complete] [Norvek • "a.txt" was downloaded. Click to show it.] [C:\Sync\a.txt])",
            R"(notice 4 [Removed on another computer] [Norvek • "b" has been removed here too.] [C:\Sync\b])",
            R"(notice 3 [Download complete] [Norvek 1200 files downloaded. Click to show the last.] [C:\Sync\c])",
            "notice 5 [Removed on another computer] [Norvek 7 items have been removed here too.] []",
            "notice 6 [Not enough space] [Your space is limited to 1.00 GB, so 2 file(s) totalling 5.00 MB "
            "cannot be uploaded.] []",
            StartsWith("notice 7 [Not enough space] [C is on a full disk"),
            "notice 8 [Not enough space] [] []"));
}

TEST_F(notices, are_dropped_until_their_period_is_over) {
    notices_.notify_space_short(1, 1);
    pass(60'000);
    notices_.notify_space_short(1, 1);
    notices_.notify_file_downloaded(u"C:\\a");
    notices_.notify_files_downloaded(u"C:\\b", 2);
    notices_.notify_files_removed(2);
    notices_.notify_file_removed(u"C:\\c");
    pass(29 * 60'000);
    notices_.notify_space_short(1, 1);
    EXPECT_THAT(log_->all(), ElementsAre(StartsWith("notice 6"), StartsWith("notice 2"),
                                         StartsWith("notice 5"), StartsWith("notice 6")));
}

TEST(request_guid, is_16_new_bytes) {
    const std::string first = make_request_guid();
    EXPECT_EQ(first.size(), 16u);
    EXPECT_NE(first, make_request_guid());
}

} // namespace
} // namespace halvesta
