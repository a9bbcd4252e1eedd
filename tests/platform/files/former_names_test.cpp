/*
 * Checks on an exfat volume, which ignores case, when a name that differs only in case from the
 * one on disk counts as a former name, and that two separate files in a case-sensitive folder do
 * not.
 */
#include "platform/files/former_names.h"

#include "support/small_volume.h"

#include <gtest/gtest.h>

namespace {

using platform::former_names;

TEST(former_names, differ_in_the_case_of_more_than_a_to_z) {
    const small_volume stick("exfat");
    if (!stick) GTEST_SKIP() << "needs root, exfat-fuse and exfatprogs";
    const struct {
        std::string created, renamed;
        // Only a change beyond a to z counts: "report" to "REPORT" leaves no former name, nor does
        // "naïve" to "NAïVE", where the ï stays.
        bool is_former;
    } cases[] = {
        {"übung", "Übung", true},    {"Отчёт a", "отчёт A", true}, {"ΣΟΦΟΣ", "σοφος", true},
        {"report", "REPORT", false}, {"naïve", "NAïVE", false},
    };
    for (const auto& [created, renamed, is_former] : cases) {
        std::ofstream(stick.native() / created) << created;
        EXPECT_FALSE(former_names().contains(stick.path(created))) << created;
        rename(stick.native() / created, stick.native() / renamed);
        // Asked twice, as the first answer must not change the second.
        for (int round = 0; round < 2; ++round)
            EXPECT_EQ(former_names().contains(stick.path(created)), is_former) << created;
        EXPECT_FALSE(former_names().contains(stick.path(renamed))) << renamed;
    }
    EXPECT_FALSE(former_names().contains(stick.path("ü")));

    std::filesystem::create_directory(stick.native() / "ä");
    for (int round = 0; round < 2;
         ++round) { // the kernel still knows the other name once the folder has gone
        EXPECT_TRUE(former_names().contains(stick.path("Ä")));
        std::filesystem::remove(stick.native() / "ä");
    }
}

TEST(former_names, do_not_include_another_file) {
    const scratch_folder folder;
    folder.write("übung");
    folder.write("Übung");
    EXPECT_FALSE(former_names().contains(folder.path("übung")));
    EXPECT_FALSE(former_names().contains(folder.path("Übung")));
}

} // namespace
