#include "platform/settings/profile.h"
#include "plugin_support/files/folders.h"
#include "sync_engine/base/text.h"
#include "sync_engine/session/texts/display_texts.h"
#include "sync_engine/session/texts/english_texts.h"

#include <gmock/gmock.h>

namespace halvesta {
namespace {

TEST(display_texts, units_change_at_1000_of_the_smaller_one) {
    const struct {
        std::uint64_t bytes;
        const char *size, *speed;
    } cases[] = {
        {0, "0 B", "< 1 KB/s"},
        {999, "999 B", "< 1 KB/s"},
        {1000, "0.98 KB", "0 KB/s"},
        {1'023'999, "1000.00 KB", "999 KB/s"},
        {1'024'000, "0.98 MB", "0 MB/s"},
        {1'048'575'999, "1000.00 MB", "999 MB/s"},
        {5'905'580'032, "5.50 GB", "5 GB/s"},
        {UINT64_MAX, "17179869184.00 GB", "17179869183 GB/s"},
    };
    for (const auto& [bytes, size, speed] : cases) {
        EXPECT_EQ(wide_to_utf8(format_size_text(bytes)), size);
        EXPECT_EQ(wide_to_utf8(format_speed_text(bytes)), speed);
    }
}

TEST(display_texts, the_conflict_mark_goes_before_the_extension_of_the_file) {
    const english_texts locale;
    const auto name_for = [&](const char16_t* path) {
        return wide_to_utf8(make_conflict_name(path, locale, u"PC1", {2011, 3, 0, 5, 14, 7, 9, 0}));
    };
    EXPECT_EQ(name_for(u"C:\\Sync\\report.old.doc"),
              "C:\\Sync\\report.old(PC1 conflict 2011-03-05-14-07-09).doc");
    EXPECT_EQ(name_for(u"C:\\a.b\\file"), "C:\\a.b\\file(PC1 conflict 2011-03-05-14-07-09)");
    EXPECT_EQ(name_for(u"a.txt"), "a(PC1 conflict 2011-03-05-14-07-09).txt");
}

TEST(display_texts, the_computer_name_is_read_anew_from_the_options) {
    const std::string options = plugin_support::get_app_data_dir(true, false) + "Appsetting.cfg";
    for (const char* name : {"书房", ""}) {
        ASSERT_TRUE(platform::write_profile(options, "Quickmere Setting Value", "ComputerName", name));
        EXPECT_EQ(wide_to_utf8(read_computer_name()), name);
    }
}

} // namespace
} // namespace halvesta
