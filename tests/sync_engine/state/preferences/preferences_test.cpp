/*
 * Exercises a typed key-value cache on its own, and an INI file wrapper against real files in a
 * scratch folder. The cache cases need no set-up, while the file cases must open a path with a
 * section name before a read or write can reach the disk.
 */
#include "support/scratch_folder.h"
#include "sync_engine/state/preferences/ini_file.h"
#include "sync_engine/state/preferences/pref_cache.h"

#include <gmock/gmock.h>

namespace halvesta {
namespace {

namespace fs = std::filesystem;

TEST(pref_cache, converts_between_numbers_and_texts) {
    pref_cache cache;
    EXPECT_EQ(cache.get_int("limit", -1), -1);
    cache.set_int("limit", -20);
    EXPECT_EQ(cache.get_string("limit", ""), "-20");
    // A text that is no number reads as 0. The default of -1 is for a missing key, as in the first
    // check.
    cache.set_string("limit", "abc");
    EXPECT_EQ(cache.get_int("limit", -1), 0);
}

TEST(pref_cache, replaces_the_transfer_list_and_hands_out_copies) {
    pref_cache cache;
    cache.set_transfer_list({{u"a", {.size = 7}}});
    const transfer_list before = cache.get_transfer_list();
    cache.set_transfer_list({});
    EXPECT_TRUE(cache.get_transfer_list().empty());
    EXPECT_TRUE(before.contains(u"a"));
}

TEST(ini_file, reads_whole_values_and_only_while_it_is_open) {
    const scratch_folder folder;
    // The value is longer than 255 characters and holds semicolons, quotes and inner spaces, so a
    // read that cut, unquoted or trimmed it would not compare equal.
    const std::string proxy = "2;" + std::string(255, 'h') + ";80;user; \"pass;word\" ;0;";
    ini_file file;
    EXPECT_FALSE(file.write_string("proxy_info", "lost"));
    file.open(file_path::from_utf8(folder.path("info.dat")), "config");
    EXPECT_EQ(file.find("proxy_info"), std::nullopt);
    EXPECT_TRUE(file.write_string("proxy_info", proxy));
    EXPECT_EQ(file.read_string("proxy_info", "none"), proxy);
    file.close();
    EXPECT_EQ(file.read_string("proxy_info", "none"), "none");
}

TEST(ini_file, is_private_when_new_and_when_rewritten) {
    const scratch_folder folder;
    folder.write("old.dat", "[config]\r\nkey=1\r\n");
    // The old file starts out readable by others, so the write has to narrow its mode to 0600 and
    // not just choose one at creation.
    fs::permissions(folder.native() / "old.dat", fs::perms(0664));
    for (const char* name : {"new.dat", "old.dat"}) {
        ini_file file;
        file.open(file_path::from_utf8(folder.path(name)), "config");
        EXPECT_TRUE(file.write_string("key", "2"));
        EXPECT_EQ(fs::status(folder.native() / name).permissions(), fs::perms(0600)) << name;
    }
}

} // namespace
} // namespace halvesta
