/*
 * Tests the helpers that turn texts, sizes, percentages and paths into what the user sees, each
 * with a table of inputs and expected results.
 */
#include "shell/common/conversions.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace shell {
namespace {

TEST(conversions, end_at_the_first_nul) {
    EXPECT_EQ(to_qstring("文件\U0001F600"), QString::fromUtf16(u"文件\U0001F600"));
    EXPECT_EQ(to_utf8(to_qstring("文件\U0001F600")), "文件\U0001F600");
    // The view is three bytes long, yet the text ends before the zero byte.
    EXPECT_EQ(to_qstring(std::string_view("a\0b", 3)), "a");
    EXPECT_EQ(to_utf8(QString::fromUtf16(u"a\0b", 3)), "a");
    EXPECT_EQ(to_qstring("\xFF"), QString(QChar::ReplacementCharacter));
}

TEST(conversions, sizes_and_percentages) {
    // The next unit starts at 1000, but a unit is 1024 of the one before: 1000 bytes are 1000 /
    // 1024 = 0.98KB.
    const std::pair<std::uint64_t, const char*> sizes[] = {
        {0, "0B"},
        {999, "999B"},
        {1000, "0.98KB"},
        {1'023'999, "1000.00KB"},
        {1'024'000, "0.98MB"},
        {1'048'576'000, "0.98GB"},
        {1'610'612'736, "1.50GB"},
    };
    for (const auto& [bytes, text] : sizes) EXPECT_EQ(FormatSize(bytes), text);

    // Small shares are raised to 0.1%, and a finished or oversized one stays at 99.9%, as does a
    // whole of 0.
    const struct {
        std::uint64_t part, whole;
        const char* text;
    } percentages[] = {
        {0, 100, "0.1%"},
        {1, 3, "33.3%"},
        {1, 2, "50.0%"},
        {100, 100, "99.9%"},
        {200, 100, "99.9%"},
        {0, 0, "99.9%"},
        {UINT64_MAX - 1, UINT64_MAX, "100%"},
    };
    for (const auto& [part, whole, text] : percentages) EXPECT_EQ(FormatPercent(part, whole), text);
}

TEST(conversions, only_full_paths_are_shown_as_linux_paths) {
    const std::string home = std::getenv("HOME");
    // C: is the home folder and Z: the root. Texts that are not full paths on a known drive stay
    // as they are.
    const std::pair<const char*, std::string> cases[] = {
        {"C:\\", home},
        {"C:\\No Such Folder\\a.txt", home + "/No Such Folder/a.txt"},
        {"Z:\\mnt\\文件", "/mnt/文件"},
        {"D:\\a", "D:\\a"}, // no such drive
        {"C:", "C:"},
        {"report.txt", "report.txt"},
        {"/home/a", "/home/a"},
        {"", ""},
    };
    for (const auto& [path, shown] : cases) EXPECT_EQ(to_utf8(shown_path(path)), shown);
}

} // namespace
} // namespace shell
